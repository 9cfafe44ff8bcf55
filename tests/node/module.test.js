'use strict';

process.env.NATIVE_MODULES_LOG_LEVEL = '3'; // no line for each of the many instances

const assert = require('node:assert/strict');
const { spawnSync } = require('node:child_process');
const { after, before, test } = require('node:test');
const { Worker } = require('node:worker_threads');
const { Host, native } = require('./host');

const root = JSON.stringify(require.resolve('../..'));

// Runs a program in a process of its own and returns its exit code and output.
function run(program) {
  const { status, stdout, stderr } = spawnSync(process.execPath, ['-e', `const m = require(${root}); ${program}`], {
    encoding: 'utf8',
    timeout: 20000,
  });
  return { status, stdout, stderr };
}

let host;
before(() => (host = new Host()));
after(() => host.close());

test('answers with exact text', async () => {
  host.post('{"jsonrpc":"2.0","id":7,"method":"echo","params":[1,2]}');
  assert.equal(await host.next(), '{\n"id": 7,\n"jsonrpc": "2.0",\n"result": [ 1, 2 ]\n}');

  const params = '[0.1,1e-7,3000000000,2.0,{"__array_buffer__":[1,300]}]';
  host.post(`{"jsonrpc":"2.0","id":7,"method":"echo","params":${params}}`);
  assert.match(
    await host.next(),
    /"result": \[ 0\.1, 1e-07, 3000000000, 2, \{ "__array_buffer__": \[ 1, 44 \] \} \]\n/,
  );
});

test('refuses what is no message, and lives on', async () => {
  for (const text of ['{', '[1]', '', '['.repeat(5000)]) {
    host.post(text);
    assert.equal(await host.next(), '"Invalid message type"');
  }
  assert.deepEqual(await host.call('zz'), {
    error: { code: -32601, message: "Method not found [method:'zz']" },
  });
  assert.deepEqual(await host.call('open-external-link', {}), {
    error: {
      code: -32000,
      message: 'open-external-link not supported on this platform. Use `window.open()` instead.',
    },
  });
});

test('starts with "init" and ends with "uninit"', async () => {
  assert.deepEqual(await host.call('init', { sensorMap: {}, featureFlags: {} }), {
    error: { code: -32602, message: "Invalid Parameter(s) [method:'init']" },
  });
  assert.deepEqual(await host.init([]), {
    error: { code: -32000, message: 'NativeModules initialization failed' },
  });
  const { result } = await host.init();
  assert.equal(result.enums.DeviceError.BLE_INVALID_DEVICE, 9);
  assert.equal(result.defaults.defaultTimeBasedParams.delta, 0.5);
  assert.deepEqual(result.defaults.defaultEventsModeParams, { delta: 0.25 });
  assert.deepEqual(await host.call('uninit'), { result: {} });
});

test('configures the log without an answer', async () => {
  host.post('{"jsonrpc":"2.0","id":999,"method":"logging-set-config","params":{"level":6}}');
  const { result } = await host.call('logging-get-config');
  assert.deepEqual(result, {
    enabled: true,
    level: 6,
    domains: { NM: 6, UDM: 6, FENIO: 6, RQ7IO: 6 },
  });
  host.post('{"jsonrpc":"2.0","id":999,"method":"logging-set-config","params":{"level":3}}');
  await host.call('echomsg');
  assert.deepEqual(host.received, []);
  assert.equal((await host.call('logging-set-config', 5)).error.code, -32602);
});

test('writes messages of another protocol to standard output', () => {
  const { status, stdout } = run(`
    m.startup(() => process.exit(1));
    m.postMessage('{"jsonrpc":"1.0","id":1,"method":"echo","params":"a secret"}');
    m.shutdown(() => {});`);
  assert.equal(status, 0);
  assert.ok(
    stdout.startsWith(
      'Received non-compliant JSON-RPC 2.0 message from client\n' +
        'Var(DICTIONARY)---- begin ----\n  id: Var(1)\n',
    ),
  );
  assert.ok(!stdout.includes('secret'));
});

test("logs what the application's callback throws", () => {
  const { status, stderr } = run(`
    const thrown = [new TypeError('no such\\ncolumn'), 'a text', { stack: 5 }];
    m.startup(() => {
      if (thrown.length === 1) setImmediate(() => m.shutdown(() => {}));
      throw thrown.shift();
    });
    for (const _ of thrown) m.postMessage('{"jsonrpc":"2.0","id":1,"method":"echo"}');`);
  assert.equal(status, 0);
  const begin = 'error[NM]: Napi::Error (jsCallback.Call) ';
  const lines = stderr.split('\n').filter((line) => !line.startsWith('error[NM]:     at '));
  assert.deepEqual(lines, [
    `${begin}TypeError: no such`, 'error[NM]: column', `${begin}a text`, `${begin}[object Object]`, '',
  ]);
  assert.match(stderr, /at .*\[eval\]/);
});

test('checks the arguments of its three functions', () => {
  const wrongCount = new TypeError('Wrong number of arguments');
  const wrongType = new TypeError('Wrong arguments');
  assert.throws(() => native.startup(), wrongCount);
  assert.throws(() => native.startup(1), wrongType);
  assert.throws(() => native.postMessage(), wrongCount);
  assert.throws(() => native.postMessage(42), wrongType);
});

test('starts again after a shutdown, whatever its arguments', async () => {
  for (const args of [[], [() => {}, 1], [1]]) {
    assert.throws(() => native.shutdown(...args), TypeError);
    native.postMessage('{}'); // nobody is there to hear it
    let called = 0;
    native.shutdown(() => ++called);
    assert.equal(called, 1);
    host = new Host();
    assert.deepEqual(await host.call('echo', args.length), { result: args.length });
  }
});

test('sends to the newest callback only, and survives one that throws', async () => {
  const earlier = host;
  native.startup(() => {
    throw new Error('a fault of the application');
  });
  native.postMessage('{"jsonrpc":"2.0","id":1,"method":"echo"}');
  host = new Host();
  assert.deepEqual(await host.call('echomsg', 'x'), { result: 'x' });
  assert.deepEqual(earlier.received, []);
});

test('lets Node exit without a shutdown', () => {
  assert.equal(run('m.startup(() => process.exit(3)); m.postMessage("{");').status, 3);
  assert.equal(run('m.startup(() => {}); process.exit(4);').status, 4);
});

test('serves one environment at a time', async () => {
  const inWorker = (program) =>
    new Promise((resolve, reject) => {
      const worker = new Worker(`const m = require(${root}); ${program}`, { eval: true });
      worker.on('error', reject).on('exit', resolve);
    });
  // The worker ends by itself: the refused start holds nothing.
  await assert.rejects(inWorker('m.startup(() => {});'), /Multiple module instances detected/);
  assert.deepEqual(await host.call('echomsg', 1), { result: 1 });

  host.close();
  const busy = `
    m.startup(() => m.postMessage('{"jsonrpc":"2.0","id":1,"method":"echomsg"}'));
    for (let i = 0; i < 100; ++i) m.postMessage('{"jsonrpc":"2.0","id":1,"method":"echomsg"}');
    setTimeout(() => process.exit(0), 20);`;
  for (let i = 0; i < 10; ++i) assert.equal(await inWorker(busy), 0);
  host = new Host();
});

test('ends only the worker that is ended while messages arrive', () => {
  const endings = {
    'terminate()': ['parentPort.postMessage(0)', "worker.once('message', () => worker.terminate())"],
    'process.exit()': ['process.exit(0)', ''],
  };
  for (const [name, [inCallback, inParent]] of Object.entries(endings)) {
    const inWorker = `
      const m = require(${root});
      const { parentPort } = require('node:worker_threads');
      const ask = () => m.postMessage('{"jsonrpc":"2.0","id":1,"method":"echomsg"}');
      m.startup(() => { ask(); ${inCallback}; });
      for (let i = 0; i < 1000; ++i) ask();`;
    const program = `
      const { Worker } = require('node:worker_threads');
      (function start(left) {
        if (left === 0) return console.log('alive');
        const worker = new Worker(${JSON.stringify(inWorker)}, { eval: true });
        worker.on('exit', () => start(left - 1));
        ${inParent};
      })(5);`;
    assert.deepEqual(run(program), { status: 0, stdout: 'alive\n', stderr: '' }, name);
  }
});

test('stops in the middle of its answers', () => {
  host.close();
  for (let round = 0; round < 300; ++round) {
    native.startup(() => {});
    for (let i = 0; i < 20; ++i) native.postMessage('{"jsonrpc":"2.0","id":1,"method":"echomsg"}');
    native.shutdown(() => {});
  }
  host = new Host();
});
