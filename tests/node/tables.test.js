'use strict';

// Tables as people treat them. Each look at cells also checks that the export is final and that
// notifications have said the same.

process.env.NATIVE_MODULES_LOG_LEVEL = '0';

const assert = require('node:assert/strict');
const { before, after, describe, test } = require('node:test');
const { Application } = require('./table');

let application;
before(async () => (application = await Application.start()));
after(() => application.close());

function each(cases) {
  for (const [name, run] of Object.entries(cases))
    test(name, async () => {
      const table = await application.openTable();
      await run(table, table.groups);
    });
}

async function expectCells(table, group, expected, dataSet = 0) {
  const rounded = (cell) => (typeof cell === 'number' ? Number(cell.toFixed(3)) : cell);
  assert.deepEqual((await table.cells(group, dataSet)).map(rounded), expected);
}

// X is 1, 2, 3 in the first data set and 10, 20, 30 in the second.
async function fillTwoDataSets(table) {
  await table.type(table.groups.X, [1, 2, 3]);
  await table.do('create-new-dataset');
  await table.type(table.groups.X, [10, 20, 30], 1);
}

const names = ['Data Set 1', 'Data Set 2'];

describe('a calculated column', { concurrency: true }, () =>
  each({
    async 'over a list of data sets falls silent'(table, { X }) {
      await fillTwoDataSets(table);
      const D = await table.add('D', ['dataSets', X]);
      await expectCells(table, await table.add('A', ['analysis', D, 1, 1]), []);
      await expectCells(table, D, names);
    },

    async 'that names itself is empty until that is mended'(table, { X }) {
      await fillTwoDataSets(table);
      const C = await table.add('C', ['*', 2, X]);
      for (const circle of [
        ['analysis', C, 1, 1],
        ['+', C, X],
      ]) {
        await table.change(C, circle);
        await table.type(X, [1]);
        await expectCells(table, C, []);
        await table.change(C, ['*', 2, X]);
        await expectCells(table, C, [2, 4, 6]);
      }
    },

    async 'is computed again when the circle that it was in opens elsewhere'(table, { X }) {
      await table.type(X, [1, 2]);
      const A = await table.add('A', X);
      const B = await table.add('B', A);
      const N = await table.add('N', ['numRows', B]);
      await table.change(B, ['+', A, B]);
      await table.change(A, N);
      await expectCells(table, N, []);
      await table.change(A, B);
      await expectCells(table, N, [2]);
    },

    async 'follows the empty rows before one that is typed'(table, { X }) {
      await table.type(X, [0, 0, 0, 0, 0, 0, 10]);
      const formulas = [
        ['smoothAve', X],
        ['step', 1, 1, X, 1, 0],
        ['constant', 5, X],
        ['timeDecayFilter', X, ['rowNumber'], 2],
      ];
      const columns = await Promise.all(formulas.map((formula, i) => table.add(`C${i}`, formula)));
      await table.settled();
      await table.type(X, { 20: 1 });
      const smooth = (await table.cells(columns[0])).slice(4, 7);
      assert.deepEqual(smooth.map((value) => value.toFixed(3)).join(), '1.515,2.143,3.182');
      for (const [i, formula] of formulas.entries()) {
        const fresh = await table.add(`Fresh${i}`, formula);
        assert.deepEqual(await table.cells(columns[i]), await table.cells(fresh));
      }
    },

    async 'follows rows however they come and go'(table, { X, Y }) {
      const R = await table.add('R', ['rowNumber']);
      const N = await table.add('N', ['numRows', R]);
      const datasetId = table.dataSets[0];
      const changes = [
        [2, () => table.type(Y, { 1: 5 })],
        [4, () => table.do('dw:prepare-dataset-for-stream', { datasetId, length: 4 })],
        [3, () => table.do('dw:prepare-dataset-for-stream', { datasetId, length: 3 })],
        [0, () => table.do('clear-dataset', { datasetId })],
        [2, () => table.type(X, [1, 2])],
        [2, () => table.do('create-new-dataset').then(() => table.type(X, [3, 4], 1))],
        [4, () => table.add('A', ['analysis', X, 1, 2])],
      ];
      for (const [rows, change] of changes) {
        await change();
        await expectCells(table, R, [1, 2, 3, 4].slice(0, rows));
        await expectCells(table, N, rows ? [rows] : []);
      }
    },

    async 'over data sets fills an empty one, and one that is cleared'(table, { X }) {
      await table.type(X, [1, 2]);
      await table.do('create-new-dataset');
      await expectCells(table, await table.add('A', ['analysis', X, 1, 2]), [1, 2], 1);
      const D = await table.add('D', ['dataSets', X]);
      await expectCells(table, D, names, 1);
      await table.do('clear-dataset', { datasetId: table.dataSets[1] });
      await expectCells(table, D, names, 1);
    },

    async "is empty where its formula can't be computed"(table, { X }) {
      await fillTwoDataSets(table);
      await table.type(X, [0.1, 0.2, 0.3]);
      const C = await table.add('C', ['*', 2, X]);
      await table.settled();
      await table.change(C, ['lowPassFilter', X, X, 0, 1]); // too high for steps of 10
      await expectCells(table, C, [], 1);
      assert.equal((await table.cells(C)).length, 3);
    },

    async 'is not cut short by a summary in it'(table, { X, Y }) {
      await table.type(X, [1, 2, 4, 8]);
      await table.type(Y, [1, 1]);
      const C = await table.add('C', ['/', ['delta', X], ['mean', Y]]);
      await expectCells(table, C, [null, 1, 2, 4]);
      // Nor does it read past the end of what stands in the summary.
      await table.change(C, ['+', X, ['numRows', ['lowPassFilter', Y, Y, 0, 0.1]]]);
      await table.do('clear-all-datasets');
      await table.type(X, [1, 2]);
      await table.settled();
      await table.type(X, [5]);
      await expectCells(table, C, [5, 2]);
    },

    async 'goes on filtering when row 0 is struck'(table, { X, Y }) {
      await table.type(X, [0, 1, 2, 3]);
      await table.type(Y, [7, 1, 1, 1]);
      const C = await table.add('C', ['lowPassFilter', Y, X, 0, 0.1]);
      await table.strike(0);
      await expectCells(table, C, [null, 0.067, 0.279, 0.561]);
    },

    async 'reads a summary in a struck row, and no other struck cell'(table, { X }) {
      await fillTwoDataSets(table);
      const M = await table.add('M', ['mean', X]);
      const means = await table.add('Means', ['analysis', M, 1, 1]);
      const firsts = await table.add('Firsts', ['analysis', X, 1, 1]);
      await table.strike(0);
      await expectCells(table, means, [2.5, 20], 1);
      await expectCells(table, firsts, [null, 10], 1);
    },

    async 'is exported with the name that a data set has just been given'(table, { X }) {
      const D = await table.add('D', ['dataSets', X]);
      for (const name of 'abcdefgh') {
        table.do('update-dataset-properties', { id: table.dataSets[0], params: { name } });
        await expectCells(table, D, [name]);
      }
    },

    async 'is exported with the end of a chain over data sets'(table, { X }) {
      await fillTwoDataSets(table);
      let last = await table.add('A', ['analysis', X, 1, 2]);
      last = await table.add('B', ['analysis', last, 3, 3]);
      for (const name of 'CDE') last = await table.add(name, ['analysis', last, 2, 2]);
      await table.settled();
      table.type(X, [77], 1);
      await expectCells(table, last, [77, 77]);
    },
  }),
);

describe('an edit', { concurrency: true }, () =>
  each({
    async 'with a typo undoes no strike'(table, { X }) {
      await table.type(X, [1, 1000, 3, 2000]);
      const M = await table.add('M', ['mean', X]);
      await table.strike(1);
      await table.strike(3);
      await table.type(X, { 2: '1o' });
      await table.type(X, { 2: '3', 3: '4000' });
      await table.setType(X, 'numeric');
      await expectCells(table, X, [1, 1000, 3, 4000]);
      await expectCells(table, M, [2]);
      assert.deepEqual(table.column(X).struck, [1, 3]);
    },

    async 'that makes a summary of a formula tells of the marks that go'(table, { X }) {
      await table.type(X, [1, 2, 3]);
      const C = await table.add('C', ['*', 2, X]);
      await table.strike(1);
      assert.deepEqual(table.column(C).struck, [1]);
      await table.change(C, ['mean', X]);
      await expectCells(table, C, [2]);
      assert.deepEqual(table.column(C).struck, []);
    },

    async 'reaches the times of day of an older document'(table, { X }) {
      await table.setType(X, 'text');
      await table.type(X, ['10:15', '10:30']);
      const text = (await table.export()).replace('<ColumnDataType>4<', '<ColumnDataType>3<');
      const opened = await application.openTable(text);
      await opened.type(X, { 1: '10:45' });
      assert.match(await opened.export(), /\n10:15\n10:45\n/);
    },

    async "with a row that can't be written changes nothing"(table, { X, Y }) {
      await table.type(X, [1]);
      const ladder = Object.fromEntries([1, 2, 3, 4, 5, 6, 7, 8].map((i) => [i * 9999999, 1]));
      for (const cells of [{ 0: 99, 2147483647: 1 }, { 0: 'a', 2147483647: 1 }, ladder]) {
        await assert.rejects(table.type(X, cells));
        await assert.rejects(table.stream(X, cells));
      }
      const update = { dataSetId: 0, values: [5], wholeColumnFlag: false };
      const updates = [
        { ...update, groupId: Y.id, rows: [0] },
        { ...update, groupId: X.id, rows: [-1] },
      ];
      await assert.rejects(table.do('dw:stream-to-columns', { updates }));
      await expectCells(table, X, [1]);
      await expectCells(table, Y, []);
    },

    async "gives a constant no other's name"(table, { X }) {
      await table.type(X, [1]);
      await table.do('add-user-constant', { name: 'a', value: 2 });
      const constantId = await table.do('add-user-constant', { name: 'b', value: 3 });
      const C = await table.add('C', ['*', 'a', X]);
      await assert.rejects(table.do('change-user-constant', { constantId, name: 'a', value: 3 }));
      assert.equal((await table.do('get-user-constants')).map(({ name }) => name).join(), 'a,b');
      await expectCells(table, C, [2]);
    },

    async 'by a stream keeps all digits, and tells of a column once'(table, { X, Y }) {
      await table.setType(Y, 'text');
      await table.stream(Y, [1234567.5, null, 1]);
      await expectCells(table, Y, ['1234567.5', null, '1']);
      for (const group of [X, Y]) {
        table.heard = [];
        await table.stream(group, [...Array(10000).keys()]);
        assert.equal(table.heard.filter((name) => name === 'dw:data-column-updated').length, 1);
      }
    },
  }),
);
