'use strict';

const assert = require('node:assert/strict');
const { spawn, spawnSync } = require('node:child_process');
const path = require('node:path');
const { createInterface } = require('node:readline');
const { test } = require('node:test');

const program = path.join(__dirname, '../../build', process.env.QOR_BUILD || 'release', 'qor-console');

test('the console answers one line for each message and says the rest elsewhere', () => {
  const input = [
    '{"jsonrpc":"2.0","id":1,"method":"echo","params":{"a":"x\\ny"}}',
    '[1]',
    '',
    '{"jsonrpc":"1.0","id":2,"method":"echo"}',
    '{"jsonrpc":"2.0","id":3,"method":"echomsg","params":5}',
  ];
  const { status, stdout, stderr } = spawnSync(program, { input: input.join('\n'), encoding: 'utf8' });
  assert.equal(status, 0);
  assert.equal(
    stdout,
    '{ "id": 1, "jsonrpc": "2.0", "result": { "a": "x\\u000ay" } }\n' +
      '"Invalid message type"\n' +
      '{ "id": 3, "jsonrpc": "2.0", "result": 5 }\n',
  );
  assert.match(stderr, /^Received non-compliant JSON-RPC 2.0 message from client$/m);
});

test('what the module prints for developers does not get between its answers', async (t) => {
  const console = spawn(program, { stdio: ['pipe', 'pipe', 'ignore'] });
  t.after(() => console.kill());
  const lines = createInterface({ input: console.stdout })[Symbol.asyncIterator]();
  const result = async (id, method, params) => {
    console.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`);
    for (;;) {
      const message = JSON.parse((await lines.next()).value);
      if (message.id === id) return message.result;
    }
  };
  const feature = [{ name: 'test', description: '', enabled: true }];
  await result(1, 'init', { sensorMap: {}, appInfo: {}, featureFlags: { feature } });
  const params = await result(2, 'create-experiment');
  assert.equal(await result(3, 'dw:dump-info', params), null);
});
