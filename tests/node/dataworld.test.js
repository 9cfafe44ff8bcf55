'use strict';

process.env.NATIVE_MODULES_LOG_LEVEL = '1';

const assert = require('node:assert/strict');
const { beforeEach, afterEach, test } = require('node:test');
const { Host, failed, refused } = require('./host');

let host;
let sheet; // the cells of each column, as far as we have heard of them
beforeEach(async () => {
  sheet = {};
  host = new Host();
  await host.init();
  await host.call('create-experiment');
  await host.call('experiment-starting', { experimentId: 0, sessionType: 'ManualEntry' });
});
afterEach(() => host.close());

const call = (method, params) => host.call(method, { experimentId: 0, ...params });
const result = (method, params) => host.result(method, { experimentId: 0, ...params });

const precision = { precision: 3, useSciNotation: false, useSigFigs: true };

// Makes a group and returns its id with the id of its first column.
async function addGroup(name, params) {
  const method = params ? 'create-user-calc-column' : 'create-user-manual-column';
  const common = { name, unit: 'g', automaticPrecision: true, precision };
  const { groupId } = await result(method, { ...common, ...params });
  const column = await host.notification('dw:data-column-added', (c) => c.groupId === groupId);
  return { groupId, id: column.id };
}

// Takes changes over, as a client does, until the column has the expected cells.
async function cells(columnId, expected) {
  const held = (sheet[columnId] ??= []);
  while (JSON.stringify(held) !== JSON.stringify(expected)) {
    const isOurs = (params) => params.some((change) => change.columnId === columnId);
    for (const change of await host.notification('dw:data-column-values-updated', isOurs))
      if (change.columnId === columnId)
        change.rows.forEach((row, i) => (held[row] = change.values[i]));
  }
}

const number = (value) => ({ type: 'NUMBER', value: String(value) });
const column = ({ groupId }) => ({ type: 'STRING', value: '', columnGroupId: groupId });
const formula = (expr, equStr = '2*"Mass"') => ({
  calcEquation: 'custom',
  calcCustomEq: { equStr, parsed: { expr } },
});
const twice = (group) => formula({ type: 'MULT', left: number(2), right: column(group) });

test('takes typed values and computes with them', async () => {
  const mass = await addGroup('Mass');
  const values = [
    [0, '12.5'],
    [1, ' 3 '],
    [2, null],
  ];
  assert.equal(await result('update-column-values', { id: mass.id, values }), null);
  const double = await addGroup('Twice', twice(mass));
  await cells(double.id, [25, 6, null]);
  await result('update-column-values', { id: mass.id, values: [[2, 4]] });
  await cells(double.id, [25, 6, 8]);
});

test('tells nothing of other formulas when one is added', async () => {
  const mass = await addGroup('Mass');
  await result('update-column-values', { id: mass.id, values: [[0, 4]] });
  const double = await addGroup('Twice', twice(mass));
  await cells(double.id, [8]);
  host.received = [];
  await addGroup('Again', twice(mass));
  const updated = host.received.map((text) => JSON.parse(text))
    .filter(({ method }) => method === 'dw:data-column-updated').map(({ params }) => params.id);
  assert.ok(updated.length > 0);
  assert.ok(!updated.includes(double.id));
});

test('reports no further values to a callback that is busy', async () => {
  const mass = await addGroup('Mass');
  // All this time nothing can be delivered.
  const pause = new Int32Array(new SharedArrayBuffer(4));
  for (let value = 0; value < 10; ++value) {
    call('update-column-values', { id: mass.id, values: [[0, value]] });
    Atomics.wait(pause, 0, 0, 100);
  }
  let reports = 0;
  for (let last; last !== 9; ++reports)
    for (const { columnId, values } of await host.notification('dw:data-column-values-updated'))
      if (columnId === mass.id) last = values.at(-1);
  assert.ok(reports <= 3, `${reports} reports`);
});

test('exports results that fit the values', async () => {
  const mass = await addGroup('Mass');
  await addGroup('Twice', twice(mass));
  call('update-column-values', { id: mass.id, values: [[0, 4]] });
  const { fileString } = await result('export', { name: '', format: 'csv' });
  assert.equal(fileString.split('\n')[1], ',,4,8');
});

test('refuses values that have no place in a column', async () => {
  const { id } = await addGroup('Mass');
  const update = (values) => call('update-column-values', { id, values });
  const before = process.memoryUsage.rss();
  assert.deepEqual(
    await update([[2147483647, 1]]),
    failed(`Could not update values of column ${id}See qor-native-modules log for details.`),
  );
  const stream = { dataSetId: 0, values: [1], rows: [2147483647], wholeColumnFlag: false };
  const { groupId } = await addGroup('Length');
  for (const rows of [[2147483647], [-1]])
    assert.deepEqual(
      await call('dw:stream-to-columns', { updates: [{ ...stream, groupId, rows }] }),
      failed('Failed to set column values'),
    );
  assert.ok(process.memoryUsage.rss() - before < 100e6);

  assert.deepEqual(
    await update([
      [0, 1],
      [-1, 2],
    ]),
    failed(
      'Index of column value is out of range: -1 is not a valid index. (update-column-values)',
    ),
  );
  for (const values of [5, [5], [[0, true]], [[1.5, 2]], [['0', 2]], [[0, {}]]])
    assert.deepEqual(await update(values), refused('update-column-values'));
});

test('keeps texts as they were typed', async () => {
  const { id } = await addGroup('Note');
  // "5 g" turns the column into one of texts.
  const typed = ['1234567', ' 007 ', '5 g', 1234567.1, 3e9, 0.1 + 0.2, ''];
  await result('update-column-values', { id, values: typed.map((value, row) => [row, value]) });
  await cells(id, ['1234567', '007', '5 g', '1234567.1', '3000000000', '0.30000000000000004', ' ']);
});

test('streams to several columns, or to none when the request is damaged', async () => {
  const mass = await addGroup('Mass');
  const length = await addGroup('Length');
  const whole = { dataSetId: 0, values: [1, 2, 3], rows: [], wholeColumnFlag: true };
  const single = { dataSetId: 0, values: [5], rows: [1], wholeColumnFlag: false };
  const stream = (updates) => call('dw:stream-to-columns', { updates });
  const first = { ...whole, groupId: mass.groupId };
  const second = { ...single, groupId: length.groupId };
  for (const wrong of [5, {}, { ...second, rows: [] }, { ...second, rows: undefined }])
    assert.deepEqual(await stream([first, wrong]), refused('dw:stream-to-columns'));
  assert.deepEqual(await stream([]), { result: null });
  assert.deepEqual(await stream([first, second]), { result: null });
  await cells(mass.id, [1, 2, 3]);
  assert.equal(
    (await call('export', { name: 'a', format: 'csv' })).result.fileString.split('\n').length,
    5,
  );
});

test('gives a group a name of its own', async () => {
  await addGroup('Mass');
  const { groupId } = await addGroup('Length');
  const isOurs = (group) => group.id === groupId;
  const properties = {
    name: 'Mass',
    plotted: 'yes',
    units: 'm',
    automaticPrecision: false,
    precision,
  };
  host.received = [];
  assert.equal(await result('update-column-group', { groupId, properties }), null);
  const group = await host.notification('dw:data-group-properties-changed', isOurs);
  assert.equal(group.name, 'Mass 1');
  assert.equal(group.units, 'm');
  assert.equal(group.plotted, true); // "yes" is no boolean
  assert.deepEqual(group.precision, { ...precision, automatic: false });

  assert.deepEqual(
    await call('update-column-group', { groupId: 1.5, properties }),
    refused('update-column-group'),
  );
  assert.equal(await result('update-column-group', { groupId: 4711, properties }), null);
  assert.equal(await result('remove-column-group', { groupId }), null);
  assert.deepEqual(
    await call('remove-column-group', { groupId }),
    failed(`Column group ${groupId} could not be removed.`),
  );
});

test('changes formulas, and says what is wrong with them', async () => {
  const mass = await addGroup('Mass');
  await result('update-column-values', { id: mass.id, values: [[0, 5]] });
  const calculated = await addGroup('Result', twice(mass));
  await cells(calculated.id, [10]);
  const update = (properties) =>
    call('update-column-group', { groupId: calculated.groupId, properties });
  assert.deepEqual(await update({ units: 'kg' }), { result: null });
  const sum = formula({ type: 'ADD', left: column(mass), right: number(1) });
  assert.deepEqual(await update(sum), { result: null });
  await cells(calculated.id, [6]);

  const parse = `Failed to parse calc group info ${calculated.groupId}: `;
  assert.deepEqual(
    await update(formula({})),
    failed(`${parse}Calc-column: invalid custom expression.`),
  );
  assert.deepEqual(
    await update({ calcEquation: 'no such' }),
    failed(`${parse}Calc-column: invalid or missing eq type.`),
  );
  // A number that can't be read ends nothing.
  assert.deepEqual(await update(formula(number('x'))), failed('no number: x'));
  assert.deepEqual(await update(formula(number('1e999'))), failed('number out of range: 1e999'));
  const create = (params) =>
    call('create-user-calc-column', { name: 'a', unit: '', precision, ...params });
  assert.equal((await create(formula(number('1e999')))).error.code, -32602);
  for (const wrong of [
    {},
    { ...twice(mass), precision: {} },
    { calcEquation: 'derivative', calcDependentGroups: [1.5], calcCoefficients: [] },
    { calcEquation: 'derivative', calcDependentGroups: [1], calcCoefficients: ['a'] },
    formula({}),
  ])
    assert.deepEqual(await create(wrong), refused('create-user-calc-column'));
});

test('announces a data set, its columns, and that it is ready, in this order', async () => {
  const make = async () => {
    host.received = [];
    const { datasetId, ...rest } = await result('create-new-dataset', { foreignId: 7 });
    assert.deepEqual(rest, { foreignId: 7 });
    return host.received
      .map((text) => JSON.parse(text))
      .filter(({ params }) => params.id === datasetId || params.dataSetId === datasetId)
      .map(({ method }) => method);
  };
  const expected = [
    'dw:data-set-added',
    'dw:data-column-added',
    'dw:data-column-added',
    'dw:data-set-ready',
  ];
  assert.deepEqual(await make(), expected);
  await host.call('import', { path: 'a', format: 'csv', content: 't,y\n0,1\n' });
  assert.deepEqual(await make(), expected);
  assert.deepEqual(Object.keys(await result('create-new-dataset', { foreignId: 2.5 })), [
    'datasetId',
  ]);
});

test('removes, empties and fills data sets', async () => {
  const { id, groupId } = await addGroup('Mass');
  const { datasetId } = await result('create-new-dataset', {});
  const rows = async () =>
    (await result('export', { name: 'a', format: 'csv' })).fileString.split('\n').length - 2;
  const values = [1, 2, 3, 4, 5];
  const update = { dataSetId: datasetId, groupId, values, rows: [], wholeColumnFlag: true };
  await result('dw:stream-to-columns', { updates: [update] });
  assert.equal(await rows(), 5);
  await result('dw:prepare-dataset-for-stream', { datasetId, length: 2 });
  assert.equal(await rows(), 2);
  await result('remove-dataset', { datasetId }); // the latest one is only emptied
  assert.equal(await rows(), 0);
  await result('clear-dataset', { datasetId });

  const number = 2000000000;
  assert.deepEqual(
    await call('dw:prepare-dataset-for-stream', { datasetId, length: number }),
    failed(`Dataset ${datasetId} could not set to ${number} rows.`),
  );
  assert.deepEqual(
    await call('remove-dataset', { datasetId: -1 }),
    failed('Dataset 4294967295 could not be removed.'),
  );
  for (const wrong of [0, 3.5, '1', undefined])
    assert.deepEqual(await call('remove-dataset', { datasetId: wrong }), refused('remove-dataset'));

  await result('update-column-values', { id, values: [[0, 1]] });
  assert.equal(await result('clear-all-datasets'), null);
  assert.equal(await rows(), 0);
  assert.deepEqual(
    await call('dw:set-latest-dataset', { dataSetId: 4711 }),
    failed('Failed to set active dataset'),
  );
  assert.equal(await result('dw:set-latest-dataset', { dataSetId: 'x' }), null);
});

test('strikes the rows that there are', async () => {
  const { id } = await addGroup('Mass');
  await result('update-column-values', {
    id,
    values: [
      [0, 1],
      [1, 2],
      [2, 3],
    ],
  });
  const struck = async (method, params) => {
    host.received = [];
    await result(method, params);
    return (await host.notification('dw:strikethrough-changed', (c) => c.columnId === id))
      .struckRows;
  };
  const range = { dataSetId: 0, row: 1, count: 2147483647, strikethrough: true };
  assert.deepEqual(await struck('strike-rows', range), [1, 2]);
  assert.deepEqual(await struck('unstrike-all-rows'), []);
  assert.deepEqual(
    await call('strike-rows', { ...range, strikethrough: 1 }),
    refused('strike-rows'),
  );
  assert.deepEqual(
    await call('strike-rows', { ...range, dataSetId: 4711 }),
    failed('Failed to strike rows'),
  );
});

test('names and shows columns', async () => {
  const { id } = await addGroup('Mass');
  await addGroup('Length');
  assert.equal(await result('change-column-name', { id, name: 'Weight' }), null);
  assert.deepEqual(
    await call('change-column-name', { id, name: 'Length' }),
    failed(`Name of column ${id} could not be changed.`),
  );
  assert.equal(await result('change-column-unit', { id, unit: 'kg' }), null);
  assert.equal(await result('change-column-properties', { id, color: '#ff0000' }), null);
  assert.equal(await result('change-column-properties', { id: 4711, name: 'a' }), null);
  assert.deepEqual(
    await call('change-column-properties', { id, name: 'a' }),
    failed(`Properties of column ${id} could not be changed.`),
  );
  assert.deepEqual(
    await call('sw:change-sensor-unit', { id: 5, unit: 'N' }),
    failed('Name of sensor 5 could not be changed.'),
  );
  assert.deepEqual(
    await host.call('force-save-preferences', { deviceId: 3.9 }),
    failed('Failed to save preferences of device 3'),
  );
  const { columnId, foreignId } = await result('create-new-column', {
    name: 'New',
    foreignId: 9,
    position: 1,
  });
  assert.ok(columnId > 0);
  assert.equal(foreignId, 9);
  assert.deepEqual(await result('create-new-column', { dataSetId: 4711 }), { columnId: 0 });
});

test('draws a small preview of a column', async () => {
  await host.call('import', { path: 'a', format: 'csv', content: 't,y\n0,1\n1,3\n2,5\n3,7\n' });
  const [t, y] = [104, 106];
  const draw = (pixelWidth) =>
    call('sparkline-for-column', { baseColId: t, traceColId: y, pixelWidth });
  const { columns } = (await draw(2)).result.sparkline;
  assert.equal(columns.length, 2);
  for (const wrong of [0.5, 0, -5, '9', undefined])
    assert.deepEqual(await draw(wrong), refused('sparkline-for-column'));
});

test('keeps constants for formulas', async () => {
  assert.equal((await result('get-calc-column-functions')).length, 96);
  assert.deepEqual(await result('get-user-constants'), []);
  const constantId = await result('add-user-constant', { name: 'k', value: 2 });
  assert.deepEqual(
    await call('add-user-constant', { name: 'k', value: 3 }),
    failed('Could not add user constant.'),
  );
  assert.deepEqual(await result('get-user-constants'), [
    { constantId, value: 2, increment: 1, digits: 3, editable: true, name: 'k', units: '' },
  ]);
  const mass = await addGroup('Mass');
  await result('update-column-values', { id: mass.id, values: [[0, 5]] });
  const product = { type: 'MULT', left: { type: 'VAR', name: 'k' }, right: column(mass) };
  const scaled = await addGroup('Scaled', formula(product));
  await cells(scaled.id, [10]);
  assert.equal(await result('change-user-constant', { constantId, name: 'k', value: 3 }), null);
  await cells(scaled.id, [15]);
  assert.equal(await result('delete-user-constant', { constantId }), null);
  assert.deepEqual(
    await call('delete-user-constant', { constantId }),
    failed('Could not change user constant.'),
  );
});

test('shows spectra and histograms of a graph', async () => {
  const { experimentId } = (
    await host.call('import', { path: 'a', format: 'csv', content: 't,y\n0,1\n1,3\n' })
  ).result;
  const { graphId } = await result('add-graph', { experimentId, title: 'One' });
  const add = (params) =>
    call('add-aux-graph', {
      parentGraphId: graphId,
      auxGraphType: 'histogram',
      auxInfo: histogram,
      graphInfo: {},
      ...params,
    });
  const histogram = { binWidth: 1, binStart: 0, rangeMin: 0, rangeMax: 3, columnBindings: [] };
  const { result: auxGraphId, error } = await add();
  assert.equal(error, undefined);
  assert.ok(auxGraphId > graphId);
  assert.equal(await result('update-aux-graph', { auxGraphId, auxInfo: histogram }), null);
  assert.deepEqual(
    await call('update-aux-graph', { auxGraphId: graphId, auxInfo: histogram }),
    failed(`Aux graph ${graphId} could not be updated.`),
  );
  assert.equal(await result('delete-aux-graph', { auxGraphId }), null);
  assert.deepEqual(await add({ parentGraphId: 4711 }), failed('Could not add aux graph.'));
  for (const wrong of [
    { parentGraphId: 2.5 },
    { auxGraphType: 'bar-chart' },
    { graphInfo: undefined },
    { auxInfo: 5 },
  ])
    assert.deepEqual(await add(wrong), refused('add-aux-graph'));
});

test('describes the page and its source', async () => {
  const { attributes } = await result('page-attributes');
  assert.deepEqual(Object.keys(attributes).sort(), [
    'graphs',
    'meters',
    'notes',
    'tables',
    'videos',
  ]);
  assert.equal(await result('data-relay-source', { sourceId: 5.5 }), null);
});

test('refuses new names before "init" as wrong parameters', async () => {
  await host.call('uninit');
  const rename = { id: 1, params: { name: 'a' } };
  assert.deepEqual(
    await call('update-dataset-properties', rename),
    refused('update-dataset-properties'),
  );
  assert.equal((await call('clear-all-datasets')).error.code, -32001);
  assert.deepEqual(await result('get-user-constants'), []);
});
