'use strict';

process.env.NATIVE_MODULES_LOG_LEVEL = '1';

const assert = require('node:assert/strict');
const { beforeEach, afterEach, test } = require('node:test');
const { Host } = require('./host');

const notInitialized = { error: { code: -32001, message: 'DataCollection not initialized' } };

let host;
beforeEach(async () => {
  host = new Host();
  await host.init();
});
afterEach(() => host.close());

const result = (method, params) => host.result(method, { experimentId: 0, ...params });

async function error(method, params = {}) {
  return (await host.call(method, { experimentId: 0, ...params })).error;
}

const importCsv = (content, options) =>
  result('import', { path: 'a.csv', format: 'csv', content, ...options });
const exportAs = (format, options) => result('export', { name: 'a', format, ...options });

test('needs "init"', async () => {
  await host.call('uninit');
  assert.deepEqual(await host.call('create-experiment'), notInitialized);
  assert.deepEqual(
    await host.call('import', { path: '', format: 'csv', content: '1\n' }),
    notInitialized,
  );
  const { message } = await error('sync');
  assert.equal(message, "Experiment not created [method:'sync']");
});

test('opens experiments, the last one being the active one', async () => {
  const first = (await host.call('create-experiment')).result.experimentId;
  const second = (await host.call('create-experiment', 5)).result.experimentId;
  assert.notEqual(first, second);

  host.received = [];
  assert.deepEqual(await result('experiment-starting', { sessionType: 'ManualEntry' }), {
    experimentId: second,
  });
  // The notification came before the reply.
  const started = host.received
    .map((text) => JSON.parse(text))
    .find((m) => m.method === 'dw:session-started');
  assert.equal(started.params.experimentId, second);
  assert.equal(started.params.sessionType, 'ManualEntry');

  await result('experiment-closing');
  assert.equal(
    (await error('sync', { experimentId: second })).message,
    `experiment id ${second} is not valid. [method:'sync']`,
  );
  assert.deepEqual(await result('experiment-starting', {}), { experimentId: first });
});

test('finds experiments by numbers only', async () => {
  const { experimentId } = (await host.call('create-experiment')).result;
  assert.equal(await result('sync', { experimentId: experimentId + 0.9 }), null);
  const { code, message } = await error('sync', { experimentId: '2' });
  assert.equal(code, -32602);
  assert.match(
    message,
    /^Params missing `experimentId` \(.*\)\. This is a required property for this RPC\. \[method:'sync'\]$/,
  );
  assert.equal(
    (await host.call('sync', [1])).error.message,
    "Expecting params to be a dictionary. [method:'sync']",
  );
});

test('imports tables in both number styles and exports them', async () => {
  await importCsv('t,y\n0.0,1.5\n0.1,1.6\n');
  assert.equal(
    (await exportAs('csv')).fileString,
    'CSV dataset:t,CSV dataset:y\n0,1.5\n0.10000000000000001,1.6000000000000001\n',
  );
  await importCsv('t;y\n0,0;1,5\n');
  assert.equal((await exportAs('csv')).fileString, 'CSV dataset:t,CSV dataset:y\n0,1.5\n');
  assert.equal(
    (await exportAs('csv', { decimal: ',' })).fileString,
    'CSV dataset:t;CSV dataset:y\n0;1,5\n',
  );
});

test('leaves everything as it was when an import fails', async () => {
  const { experimentId } = (await host.call('create-experiment')).result;
  for (const format of ['', 'csv']) {
    const content = format ? '' : 'hello';
    assert.deepEqual(await error('import', { path: 'a', format, content }), {
      code: -32000,
      message: 'Document content invalid',
    });
  }
  assert.deepEqual(await result('experiment-starting'), { experimentId });
});

test('exports again only what has changed', async () => {
  await importCsv('t,y\n0,1\n');
  const { age } = await exportAs('xml');
  assert.deepEqual(await exportAs('xml', { age }), { age });
  // Notes are no part of the tables, whose export comes in between.
  await result('set-notes-state', { text: 'Careful', visible: true });
  await exportAs('csv');
  const changed = await exportAs('xml', { age });
  assert.match(changed.fileString, /Careful/);
  assert.notEqual(changed.age, age);
  assert.deepEqual(await result('document-age'), { age: changed.age });
  assert.deepEqual(await exportAs('xml', { age: changed.age }), { age: changed.age });
});

test('says of everything that a user would lose that there is something to save', async () => {
  const { experimentId } = await importCsv('t,y\n0,1\n1,2\n');
  const edits = [
    ['set-experiment-name', { name: 'Pendulum' }],
    ['set-notes-state', { text: 'Careful' }],
    ['add-graph', { experimentId }],
    ['add-manual-fit', { coefficients: [1] }],
    ['set-custom-curve-fit', { name: 'Mine', expression: 'A*x' }],
    ['udm:add-meter', { columnId: 12 }],
    ['udm:remove-meter', (id) => ({ id })],
    ['add-datamark', { rowIndex: 1 }],
    ['remove-datamark', (id) => ({ id })],
    ['udm:add-object', { objectType: 'measurement-tool', type: 'angle' }],
    ['strike-rows', { dataSetId: 0, row: 0, count: 1, strikethrough: true }],
    ['unstrike-all-rows', {}],
  ];
  let last;
  for (const [method, params] of edits) {
    const { age } = await result('document-age');
    host.received = [];
    last = await result(method, typeof params === 'function' ? params(last) : params);
    const heard = host.received.some((text) => text.includes('dw:document-age-updated'));
    assert.ok(heard, `${method} is announced`);
    assert.ok((await result('document-age')).age > age, `${method} raises the age`);
  }
});

test('reads what a document says about itself without opening it', async () => {
  const { experimentId } = await importCsv('t,y\n0,1\n');
  await result('set-experiment-name', { name: 'Pendulum' });
  const content = (await exportAs('xml')).fileString;
  const document = { path: 'a.cmbl', format: '', content };
  const { experimentName } = await result('document-meta-data', document);
  assert.equal(experimentName, 'Pendulum');
  assert.deepEqual(await error('document-meta-data', { ...document, content: 'hello' }), {
    code: -32000,
    message: 'Failed to import document',
  });
  assert.equal(await result('sync', { experimentId }), null);
});

test('reports changes of the document until that is switched off', async () => {
  const { experimentId } = (await host.call('create-experiment')).result;
  await result('experiment-starting');
  await result('set-experiment-name', { name: 'Pendulum' });
  assert.deepEqual(await host.notification('dw:document-age-updated'), { experimentId });
  await result('experiment-enable-age-notifications', { enabled: 'yes' }); // no boolean: off
  host.received = [];
  await result('set-experiment-name', { name: 'Spring' });
  assert.deepEqual(host.received, []);
});

test('refuses wrong parameters', async () => {
  await host.call('create-experiment');
  for (const [method, params] of [
    ['export', { format: 'csv' }],
    ['export', { format: 5, name: 'a' }],
    ['import', { path: 'a', format: 'csv' }],
    ['import', { path: 'a', format: 'csv', content: 5 }],
    ['set-experiment-name', { name: 5 }],
    ['set-experiment-subtype', {}],
    ['experiment-enable-age-notifications', {}],
  ]) {
    assert.deepEqual(await error(method, params), {
      code: -32602,
      message: `Invalid Parameter(s) [method:'${method}']`,
    });
  }
  assert.equal(await result('set-experiment-subtype', { subtype: 'unheard of' }), null);
});
