'use strict';

process.env.NATIVE_MODULES_LOG_LEVEL = '1';

const assert = require('node:assert/strict');
const { after, before, test } = require('node:test');
const { Host, failed, refused } = require('./host');

let host;
let experimentId;
let columns; // [t, y]
let graphId;

const call = (method, params) => host.call(method, { experimentId, ...params });
const result = (method, params) => host.result(method, { experimentId, ...params });

// Opens a document; the graphs that the client hears of come with it.
async function open(content, format, more) {
  const answer = await host.call('import', { path: 'a.xmbl', content, format, ...more });
  assert.equal(answer.error, undefined);
  return answer.result.experimentId;
}

before(async () => {
  host = new Host();
  await host.init();
  experimentId = await open('t,y\n0,1\n1,3\n2,5\n', 'csv', { subset: null });
  const isOurs = (params) => params.experimentId === experimentId;
  const added = [];
  while (added.length < 2) added.push(await host.notification('dw:data-column-added', isOurs));
  columns = added.map((column) => column.id ?? column.columnId);
});
after(() => host.close());

test('adds graphs, and changes what a request names', async () => {
  for (const id of [undefined, 0, 4711])
    assert.deepEqual(await host.call('add-graph', { experimentId: id }), {
      result: { graphId: 0 },
    });
  const settings = { baseColumnId: columns[0], title: 'One', type: 'normal', xMax: 2, index: 1 };
  ({ graphId } = await result('add-graph', settings));
  assert.ok(graphId > 0);

  assert.deepEqual(await result('change-graph', { graphId, title: 'Two' }), { graphId });
  assert.deepEqual(
    await call('change-graph', { graphId }),
    failed(`Graph ${graphId} could not be changed.`)
  );
  for (const wrong of [{}, { graphId: 7.5 }, { graphId, baseScalingMode: 'Manual_Scaling' }])
    assert.deepEqual(await call('change-graph', wrong), refused('change-graph'));
});

test('adds traces one after the other, or none when one is wrong', async () => {
  const trace = { baseColumnId: columns[0], traceColumnId: columns[1], isRightAxisTrace: false };
  for (const traces of [[], 5, [trace, 5], [trace, { ...trace, traceColumnId: 0 }]])
    for (const method of ['add-graph-traces', 'remove-graph-traces'])
      assert.deepEqual(await call(method, { graphId, traces }), refused(method));

  const add = (traces, id = graphId) => call('add-graph-traces', { graphId: id, traces });
  assert.deepEqual(await add([trace], 4711), failed('Failed to add graph trace'));
  const unknown = { ...trace, traceColumnId: 4711 };
  const right = { ...trace, isRightAxisTrace: true };
  assert.deepEqual(await add([trace, unknown, right]), failed('Failed to add graph trace'));
  assert.deepEqual(await add([right]), { result: null }); // the third had not been tried
  assert.equal(await result('remove-graph-traces', { graphId, traces: [right] }), null);
});

test('adds, changes and removes what is computed on a graph', async () => {
  const kinds = [
    ['curve-fit', 'fitId', 'Curve fit', 'Curve fit could not be added.'],
    ['integral', 'integralId', 'Integral', 'Failed to add graph integral.'],
    ['peak-integral', 'integralId', 'Peak integral', 'Peak integral 0 could not be added.'],
    ['stats', 'statsId', 'Stats', 'Stats could not be added'],
  ];
  for (const [kind, idKey, name, notAdded] of kinds) {
    const add = `${kind === 'peak-integral' ? 'add-or-change' : 'add'}-graph-${kind}`;
    const remove = `remove-graph-${kind}`;
    const object = {
      graphId,
      baseColumnId: columns[0],
      traceColumnId: columns[1],
      fitType: 'LINEAR',
      coeffs: [2, 1],
    };
    const { [idKey]: id } = await result(add, object);
    assert.ok(id > 0, add);
    assert.deepEqual(await result(add, { ...object, [idKey]: id }), { [idKey]: id });
    assert.deepEqual(await call(add, { ...object, graphId: 4711 }), failed(notAdded));
    assert.deepEqual(await call(add, { ...object, experimentId: 0 }), failed(notAdded));
    const notChanged = kind === 'integral' ? notAdded : `${name} 4711 could not be changed.`;
    assert.deepEqual(await call(add, { ...object, [idKey]: 4711 }), failed(notChanged));

    assert.deepEqual(await result(remove, { [idKey]: id }), { [idKey]: 0 });
    const notRemoved = failed(`${name} ${id} could not be removed.`);
    assert.deepEqual(await call(remove, { [idKey]: id }), notRemoved);
  }
  assert.deepEqual(
    await call('add-graph-curve-fit', { graphId, fitId: 5 }),
    failed("Could not add graph curve fit: Missing 'fitType'.")
  );
});

test('keeps a fit as it was when a change is refused', async () => {
  const fit = { graphId, baseColumnId: columns[0], traceColumnId: columns[1] };
  const line = { ...fit, fitType: 'LINEAR', coeffs: [2, 1] };
  const { fitId } = await result('add-graph-curve-fit', line);
  const saved = async () => (await result('export', { name: 'a', format: '' })).fileString;
  const before = await saved();
  assert.ok((await call('add-graph-curve-fit', { ...fit, fitId, fitType: 'SINE' })).error);
  assert.equal(await saved(), before);
  await result('remove-graph-curve-fit', { fitId });
});

test('fits with a formula that a request before it has stored', async () => {
  assert.deepEqual(await result('get-custom-curve-fits'), {});
  assert.deepEqual(
    await call('set-custom-curve-fit', { name: 'Mine', expression: 5 }),
    refused('set-custom-curve-fit')
  );
  const object = { graphId, baseColumnId: columns[0], traceColumnId: columns[1], coeffs: [1] };
  const [, , { fitId }] = await Promise.all([
    result('set-custom-curve-fit', { name: 'Mine', expression: 'A*x' }),
    result('set-custom-curve-fit', { name: 'Mine', expression: 'A*x^2' }),
    result('add-graph-curve-fit', { ...object, fitType: 'Mine' }),
  ]);
  assert.deepEqual(await result('get-custom-curve-fits'), { Mine: 'A*x^2' });
  const { fileString } = await result('export', { name: 'a', format: '' });
  assert.match(fileString, /<[^>]*>\s*A\*x\s*</);

  const box = { infoBox: { x: 5, y: 6, isCollapsed: true } };
  assert.equal(await result('set-infoxbox-info', { id: fitId, ...box }), null);
  for (const [id, message] of [
    [undefined, 'missing `id` param.'],
    ['5', 'missing `id` param.'],
    [0.4, '0 is an invalid `id` for helper (integral, stats, curve fit etc.)'],
    [4711, 'could not set info.'],
  ])
    assert.deepEqual(
      await call('set-infoxbox-info', { id, ...box }),
      failed(`set-infobox-info ${message}`)
    );
});

test('brings graphs back with all that is on them, when the import asks for it', async () => {
  const { fileString } = await result('export', { name: 'a', format: '' });
  const again = await open(fileString, '', { subset: null });
  const isOurs = (params) => params.experimentId === again && params.graphId === graphId;
  const graph = await host.notification('dw:data-graph-updated', isOurs);
  assert.equal(graph.title, 'Two');
  assert.equal(graph.xMax, 2);
  assert.deepEqual(graph.curveFits.map((fit) => fit.infoBox), [{ x: 5, y: 6, isCollapsed: true }]);
  assert.equal(graph.traces.length, 1);

  const without = await open(fileString, '', {});
  await host.call('get-notes-state', { experimentId: without });
  const heard = host.received.map((text) => JSON.parse(text));
  assert.ok(
    !heard.some((m) => m.method === 'dw:data-graph-updated' && m.params.experimentId === without)
  );
});

test('freezes columns', async () => {
  const isOurs = (params) => params.experimentId === experimentId;
  for (const freeze of [true, undefined]) {
    assert.equal(await result('freeze-column', { udmId: columns[1], freeze }), null);
    const column = await host.notification('dw:data-column-updated', isOurs);
    assert.equal(column.frozen, freeze === true);
  }
  assert.deepEqual(await call('freeze-column', { udmId: '5' }), refused('freeze-column'));
  const unknown = failed('Column could not be found.');
  assert.deepEqual(await call('freeze-column', { freeze: true }), unknown);
});
