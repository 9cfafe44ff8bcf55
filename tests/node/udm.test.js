'use strict';

process.env.NATIVE_MODULES_LOG_LEVEL = '0';

const assert = require('node:assert/strict');
const { after, before, test } = require('node:test');
const { Host, failed, refused } = require('./host');

let host;
let experimentId;

const call = (method, params) => host.call(method, { experimentId, ...params });
const result = (method, params) => host.result(method, { experimentId, ...params });
// Each case is [parameters, answer].
async function answers(method, cases) {
  for (const [params, answer] of cases)
    assert.deepEqual(await call(method, params), answer, `${method} ${JSON.stringify(params)}`);
}
const fine = { result: null };

before(async () => {
  host = new Host();
  await host.init();
  ({ experimentId } = (await host.call('create-experiment')).result);
  await result('experiment-starting', { sessionType: 'ManualEntry' });
  // Documents can be worked on all the same.
  await host.call('uninit');
  assert.equal((await call('get-custom-curve-fits')).error.code, -32001);
});
after(() => host.close());

test('keeps notes', async () => {
  assert.deepEqual(await result('get-notes-state'), { text: '', visible: false });
  await answers('set-notes-state', [
    [{ text: 5 }, refused('set-notes-state')],
    [{ text: 'Careful: "hot" <plate>' }, fine],
    [{ text: 5, visible: true }, fine],
  ]);
  const notes = { text: 'Careful: "hot" <plate>', visible: true };
  assert.deepEqual(await result('get-notes-state'), notes);
});

test('keeps annotations', async () => {
  assert.deepEqual(await result('fetch-graph-annotations'), []);
  const target = { columnId: 7, pointIndex: 3, rangeStartIndex: 0, rangeEndIndex: 0 };
  const position = { x: 5, y: 6 };
  const annotation = {
    type: 'point',
    text: 'here',
    targetRecords: [target],
    appearanceInfo: [{ graphId: 4, isShown: true, isCollapsed: false, position }],
  };
  const id = await result('add-graph-annotation', annotation);
  assert.ok((await result('add-graph-annotation', {})) > id);
  await answers('update-graph-annotation', [
    [{ annotationId: id, text: 'x' }, failed('Cannot update annotation. Missing `id`')],
    [
      { id: 0, text: 'x' },
      failed('Cannot update annotation. Failure in attempting to store values.'),
    ],
    [{ id, text: 'there' }, fine],
  ]);
  const [stored] = await result('fetch-graph-annotations');
  assert.deepEqual(stored, { ...annotation, id, text: 'there' });

  const unknown = failed(
    'Cannot remove annotation. Check that `annotationId` and `experimentId` are correct.'
  );
  await answers('remove-graph-annotation', [
    [{ annotationId: '7' }, failed('Cannot remove annotation. Missing `annotationId`')],
    [{ annotationId: 0 }, unknown],
    [{ annotationId: id + 0.9 }, fine],
    [{ annotationId: id }, unknown],
  ]);
});

test('keeps data marks', async () => {
  const unread = failed('Error from UDM: could not parse datamark info from front end.');
  const id = await result('add-datamark', { rowIndex: 4 });
  const [mark] = await result('fetch-all-datamarks');
  assert.equal(mark.type, 'collected');
  const changed = { ...mark, type: 'user-tagged', text: 'boiling' };
  await answers('update-datamark', [
    [{ ...changed, id: undefined }, unread],
    [{ ...changed, id: 4711 }, failed('Error from UDM: could not create or update datamark.')],
    [changed, fine],
  ]);
  assert.deepEqual(await result('fetch-all-datamarks'), [changed]);
  await answers('remove-datamark', [
    [{ id: String(id) }, refused('remove-datamark')],
    [{ id: id + 0.7 }, fine],
    [{ id }, failed('Error from UDM: could not remove datamark.')],
  ]);
});

test('keeps the texts and ids of its client', async () => {
  assert.equal(await result('get-block-info'), '');
  await answers('set-block-info', [
    [{ blockInfo: 5 }, refused('set-block-info')],
    [{ blockInfo: 'mine' }, fine],
  ]);
  await answers('dw:set-session-guids', [
    [{ sessionGUID: '', foreignSessionGUID: 5 }, refused('dw:set-session-guids')],
    [{ sessionGUID: 'a' }, { result: true }],
    [{ foreignSessionGUID: 'b' }, { result: true }],
  ]);
  const ids = { sessionGUID: 'a', foreignSessionGUID: 'b' };
  assert.deepEqual(await result('dw:get-session-guids'), ids);
  assert.equal(await result('get-block-info'), 'mine');
});

test('keeps how many points derivatives and smoothing look at', async () => {
  for (const [name, key] of [
    ['derivative', 'derivativePoints'],
    ['smoothing', 'smoothingPoints'],
  ]) {
    const refusal = refused(`set-${name}-points`);
    assert.equal(await result(`get-${name}-points`), 7);
    for (const wrong of [4, 5.5, -1, 0, '5', undefined])
      await answers(`set-${name}-points`, [[{ [key]: wrong }, refusal]]);
    await answers(`set-${name}-points`, [[{ [key]: 9 }, fine]]);
    assert.equal(await result(`get-${name}-points`), 9);
  }
});

test('keeps the layout, and tells one when there is none', async () => {
  const flags = await result('get-layout-flags');
  assert.equal(flags.graph_1, true);
  assert.equal(flags.notes, true); // they are shown since the first test
  const chosen = { ...flags, graph_1: false, video: true };
  const incomplete =
    'Could not import layout flags. Ensure that all qorLayoutStore properties are included.';
  await answers('set-layout-flags', [
    [{ ...chosen, notes: undefined }, failed(incomplete)],
    [chosen, fine],
  ]);
  assert.deepEqual(await result('get-layout-flags'), chosen);
});

test('keeps manual fits', async () => {
  assert.deepEqual(await result('get-all-manual-fits'), []);
  const id = await result('add-manual-fit', { id: 5, coefficients: [1, 2], graphId: 3 });
  const fit = await result('get-manual-fit', { id: id + 0.9 });
  assert.equal(fit.id, id);
  await answers('update-manual-fit', [
    [{ rmse: 1 }, failed('Could not update manual fit. Missing `id` parameter.')],
    [{ id: 4711 }, failed('Could not update manual fit. Specified fit does not exist.')],
    [{ id, rmse: 0.5 }, fine],
  ]);
  assert.deepEqual(await result('get-all-manual-fits'), [{ ...fit, rmse: 0.5 }]);
  await answers('remove-manual-fit', [
    [{}, failed('Could not remove manual fit. Missing `id` parameter.')],
    [{ id }, fine],
    [{ id }, failed('Could not remove the manual fit column.')],
  ]);
  await answers('get-manual-fit', [
    [{ id: '5' }, failed('Could not get manual fit: missing `id` parameter.')],
    [{ id }, failed('Could not get manual fit. The specified fit might not exist.')],
  ]);
});

test('keeps one block for each id', async () => {
  assert.deepEqual(await result('udm:get-block-ids'), []);
  await answers('udm:set-block-info', [
    [{ blockId: 'a' }, refused('udm:set-block-info')],
    [{ blockId: 'a', info: 'one' }, fine],
    [{ blockId: 'a', info: 'two' }, fine],
    [{ blockId: 5, info: 'nameless' }, fine],
  ]);
  assert.deepEqual(await result('udm:get-block-ids'), ['a', '']);
  const unknown = 'block information, id: b';
  await answers('udm:get-block-info', [
    [{ blockId: 12 }, refused('udm:get-block-info')],
    [{ blockId: 'a' }, { result: { blockId: 'a', info: 'two' } }],
    [{ blockId: 'b' }, failed(`Error fetching ${unknown}`)],
  ]);
  await answers('udm:remove-block-info', [
    [{}, refused('udm:remove-block-info')],
    [{ blockId: 'a' }, fine],
    [{ blockId: 'b' }, failed(`Error removing ${unknown}`)],
  ]);
});

test('keeps meters', async () => {
  assert.deepEqual(await result('udm:get-all-meters'), []);
  const age = await result('udm:get-document-age');
  const id = await result('udm:add-meter', { columnId: 12, position: 2 });
  const meter = await result('udm:get-meter', { id: id + 0.9 });
  assert.deepEqual([meter.id, meter.columnId], [id, 12]);
  await answers('udm:update-meter', [
    [{ size: 'large' }, failed('Invalid meterId.')],
    [{ id: 4711 }, failed('Could not update meter.')],
    [{ id }, fine],
    [{ id, size: 'large' }, fine],
  ]);
  assert.deepEqual(await result('udm:get-all-meters'), [{ ...meter, size: 'large' }]);
  assert.ok((await result('udm:get-document-age')) > age);
  await answers('udm:get-meter', [
    [{ id: '5' }, failed('Invalid meterId.')],
    [{ id: -1 }, failed('Could not find requested meter.')],
  ]);
  await answers('udm:remove-meter', [
    [{}, failed('Invalid meterId.')],
    [{ id }, fine],
    [{ id }, failed('Could not remove meter.')],
  ]);
});

test('keeps objects whose kind the client names', async () => {
  const type = 'measurement-tool';
  await answers('udm:fetch-objects', [
    [{ objectType: 1 }, failed('udm:retrieve-objects requires an `objectType` string.')],
    [{ objectType: 'Manual-fit' }, { result: [] }],
  ]);
  await answers('udm:add-object', [
    [{}, failed('udm:add-object requires a `objectType` string.')],
    [{ objectType: 'x' }, failed('udm:add-object unknown objectType: x')],
    [
      { objectType: type, type: 'ANGLE' },
      failed(`udm:add-object missing correct params for objectType: ${type}`),
    ],
  ]);
  const id = await result('udm:add-object', { objectType: type, type: 'angle', x1: 1, y1: 2 });
  const tool = await result('udm:get-object', { id: id + 0.6 });
  assert.deepEqual([tool.id, tool.type, tool.y1], [id, 'angle', 2]);
  await answers('udm:update-object', [
    [{ id, x1: 5, y1: 2 }, fine],
    [{ id, type: 'x' }, failed('udm:update-object missing or incorrect params for type: 2')],
  ]);
  assert.deepEqual(await result('udm:fetch-objects', { objectType: type }), [{ ...tool, x1: 5 }]);

  // Only what was added or listed here is known by its id alone.
  const fit = { id: await result('add-manual-fit', {}) };
  for (const method of ['udm:get-object', 'udm:update-object', 'udm:remove-object']) {
    for (const wrong of [0, -4, '5', undefined])
      await answers(method, [[{ id: wrong }, failed(`${method} requires a valid \`id\`.`)]]);
    await answers(method, [[fit, failed(`${method} unknown type: 0`)]]);
  }
  await result('udm:fetch-objects', { objectType: 'manual-fit' });
  assert.equal((await result('udm:get-object', fit)).id, fit.id);
  await result('remove-manual-fit', fit);
  const lost = `could not find pre-existing object in store for id: ${fit.id}`;
  await answers('udm:get-object', [
    [fit, failed(`udm:get-object unable to find id ${fit.id}, for type 1`)],
  ]);
  await answers('udm:update-object', [[fit, failed(`udm:update-object ${lost}`)]]);
  assert.equal((await call('udm:remove-object', fit)).error.code, -32000);

  await answers('udm:remove-object', [
    [{ id }, fine],
    [{ id }, failed('udm:remove-object unknown type: 0')],
  ]);
});
