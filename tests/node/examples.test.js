'use strict';

// The examples run, say what they should and log only their own mistakes; the documents quote them truly; and their
// client gives the module every tree that it asks for.

process.env.QOR_NO_HARDWARE = '1';
delete process.env.NATIVE_MODULES_LOG_LEVEL;

const assert = require('node:assert/strict');
const { execFile, spawnSync } = require('node:child_process');
const fs = require('node:fs');
const path = require('node:path');
const { describe, it, test } = require('node:test');
const { promisify } = require('node:util');
const { parse } = require('../../examples/formula');
const { Laboratory, asBytes } = require('../../examples/laboratory');

const root = path.join(__dirname, '../..');

const SAYS = {
  'demo.js': [
    'Position  2.000 m',
    'Position = 1.000·sin(1.571·Time + 0.000) + 1.000',
    'all 404 values are the same',
    'The detector has found its column again',
  ],
  'first.js': ['Temperature(°C)', '1,0.012'],
  'tasks/table.js': [
    'lengths 0.25, 0.5, 1.',
    'Imported 31 temperatures',
    'the tea is 63 °C warmer',
    'it cools to 21 °C',
    'the formula follows an edit',
  ],
  'tasks/collect.js': [
    'By time: Time 0 0.1 0.2 0.3; Temperature 0 0.003 0.012 0.027',
    'Triggered: Time -0.2 -0.1 0 0.1; Temperature 0.012 0.027 0.048 0.075',
    'By events: Event 10 20; Temperature',
    'In mode drop-counting: Volume 0 0.036 0.071 0.107',
    'By gates: Time 0 0.1 0.2 0.3; Gate 1 State 1 0 1 0; Velocity – 0.5 – 0.5',
    'Logged: Time 0',
  ],
  'tasks/calibrate.js': ['-250 and 100: Temperature 100 100', 'Zeroed: Temperature 0 0'],
  'tasks/devices.js 1': ['Failed to start BT discovery.', 'Sensors: 0'],
  'tasks/errors.js': [
    '-32601 Method not found',
    '-32602 Params missing `experimentId`',
    '-32602 Invalid Parameter(s)',
    '-32000 Could not start collection.',
  ],
};

const LOGS = {
  'tasks/errors.js':
    `error[NM]: Invalid Parameter(s) [method:'update-column-values']: "values" must be an array\n`,
};

describe('an example', { concurrency: true }, () => {
  for (const [command, texts] of Object.entries(SAYS)) {
    it(command, async () => {
      const { stdout, stderr } = await promisify(execFile)(process.execPath, command.split(' '), {
        cwd: path.join(root, 'examples'),
        timeout: 120000,
      });
      assert.equal(stderr, LOGS[command] ?? '');
      assert.ok(!stdout.includes('\x1b'), 'no escape sequences into a pipe');
      for (const text of texts) assert.ok(stdout.includes(text), `"${text}" is not in\n${stdout}`);
    });
  }
});

test('every snippet of JavaScript stands in the example that its fence names', () => {
  const read = (file) => fs.readFileSync(path.join(root, file), 'utf8');
  const flush = (text) => text.replace(/^ +/gm, '');
  for (const document of ['README.md', 'docs/guide.md']) {
    const snippets = [...read(document).matchAll(/^```js\b ?(.*)\n([^]*?)^```/gm)];
    assert.notEqual(snippets.length, 0);
    for (const [, file, code] of snippets) {
      assert.match(file, /^examples\//, code);
      assert.ok(flush(read(file)).includes(flush(code)), `${file} doesn't have\n${code}`);
    }
  }
});

test("a mistake in a client's handler ends its process", () => {
  const { status, stderr } = spawnSync(process.execPath, ['-e', `
    require('./laboratory').Laboratory.start().then(async (lab) => {
      lab.on('dw:data-set-added', () => { throw new Error('mine'); });
      await lab.create();
      await lab.until(() => false);
    });`], { cwd: path.join(root, 'examples'), encoding: 'utf8', timeout: 120000 });
  assert.equal(status, 1);
  assert.match(stderr, /Error: mine\n +at Laboratory/);
});

const precision = { precision: 2, useSigFigs: false, useSciNotation: false };

// An experiment whose X and Y begin with 3 and 4.
async function withTable(t) {
  const lab = await Laboratory.start();
  t.after(() => lab.close());
  const experiment = await lab.create('ManualEntry');
  for (const [name, value] of [['X', 3], ['Y', 4]])
    await experiment.call('update-column-values', { id: experiment.column(name).id, values: [[0, value]] });
  const add = (name, equation) => experiment.call('create-user-calc-column', { name, unit: '', precision, ...equation });
  const first = async (name, where = experiment) => {
    await lab.until(() => Number.isFinite(where.column(name).values[0]));
    return where.column(name).values[0];
  };
  return { lab, experiment, add, first };
}

test("the client's copy follows its columns, and a gap is no 0", { timeout: 120000 }, async (t) => {
  const { lab, experiment } = await withTable(t);
  const [x, y] = ['X', 'Y'].map((name) => experiment.column(name));
  const [xs, ys] = [[0, 1, 2, 3], [10, 12, null, 16]];
  for (const [{ id }, values] of [[x, xs], [y, ys]])
    await experiment.call('update-column-values', { id, values: [...values.entries()] });
  await lab.until(() => y.values[3] === 16);
  const fit = await lab.call('qora:compute-curve-fit', { type: 2, xVals: asBytes(x.values), yVals: asBytes(y.values) });
  assert.deepEqual(fit.coefficients.map(Math.round), [2, 10]);

  await experiment.call('change-column-properties', { id: x.id, color: '#ff0000' });
  await experiment.call('change-column-data-type', { id: x.id, type: 'text' });
  await experiment.call('strike-rows', { dataSetId: 0, row: 1, count: 1, strikethrough: true });
  await experiment.call('sync');
  assert.deepEqual([x.color, x.dataType, y.struckRows], ['rgba(255,0,0,1)', 'text', [1]]);

  await experiment.call('create-new-dataset');
  await experiment.call('remove-dataset', { datasetId: x.dataSetId });
  assert.deepEqual([...experiment.columns.values()].map(({ dataSetId }) => dataSetId === x.dataSetId), [false, false]);
});

test("the client's copy follows a sensor into the next experiment", { timeout: 120000 }, async (t) => {
  const lab = await Laboratory.start();
  t.after(() => lab.close());
  const first = await lab.create();
  await first.call('create-user-manual-column', { name: 'N', unit: '', precision, automaticPrecision: true });
  const ready = lab.next('sensor-ready');
  await lab.call('init-soft2-device-interface');
  await lab.call('add-soft2-device', { orderCode: 'HXL-TMP' });
  await ready;
  const second = await lab.create();
  await lab.until(() => second.column('Temperature'));
  const [id] = second.sensors.keys();
  assert.equal(second.groups.get(second.column('Temperature').groupId).sensorId, id);
  assert.notEqual(first.sensors.size, 0);
});

test('typed formulas mean what they say', { timeout: 120000 }, async (t) => {
  const { experiment, add, first } = await withTable(t);
  await experiment.call('add-user-constant', { name: 'höhe_2', value: 10 });
  const cases = {
    '1 + 2 * "X"': 7,
    '(1 + 2) * "X"': 9,
    '"X" - -.5e1': 8,
    '"Y"/2/2': 1,
    '-"X"^2': 9,
    'sqrt(pow("X", 2) + "Y" ^ 2)': 5,
    'höhe_2 * cos(pi) + "X"': -7,
    '"X" && !"Y" || 1 xor 1': 0,
    '"X" + rowNumber()': 4,
  };
  for (const [i, [text, value]] of Object.entries(cases).entries()) {
    await add(`F${i}`, { calcEquation: 'custom', calcCustomEq: experiment.formula(text) });
    assert.equal(await first(`F${i}`), value, text);
  }
  for (const text of ['', '1 +', '(1', '1)', '1 2', 'f(1,)', '"X"', '"1', '1 # 2'])
    assert.throws(() => parse(text), SyntaxError, text);
  assert.throws(() => experiment.formula('"Z"'), /no column "Z"/);
});

test('built-in equations get their trees, also when reopened', { timeout: 120000 }, async (t) => {
  const { lab, experiment, add, first } = await withTable(t);
  const calcDependentGroups = ['X', 'Y'].map((name) => experiment.column(name).groupId);
  const cases = { XsubA: 5, AdivBaddX: -0.5, AdotXaddBdotY: -2, BaddAexpsubCdotX: -1, polarRadius: 5 };
  for (const [calcEquation, value] of Object.entries(cases)) {
    await add(calcEquation, { calcEquation, calcDependentGroups, calcCoefficients: [-2, 1, 0] });
    assert.equal(await first(calcEquation), value, calcEquation);
  }

  const { fileString } = await experiment.call('export', { name: 'a', format: 'xmbl' });
  const reopened = await lab.open('a', 'xmbl', fileString);
  await reopened.call('update-column-values', { id: reopened.column('X').id, values: [[0, 0]] });
  await lab.until(() => reopened.column('XsubA').values[0] === 2 && reopened.column('polarRadius').values[0] === 4);
});

test('a text that the module refuses is asked for in vain only once', { timeout: 120000 }, async (t) => {
  const { lab, experiment, add } = await withTable(t);
  await add('Root', { calcEquation: 'custom', calcCustomEq: experiment.formula('sqrt("X")') });
  const { fileString } = await experiment.call('export', { name: 'a', format: 'xmbl' });
  const reopened = await lab.open('a', 'xmbl', fileString.replace('sqrt(', 'unheardOf('));
  await reopened.formulasParsed();
  assert.match([...reopened.formulaErrors.values()].join(), /invalid custom expression/);
});

test('an experiment that is opened beside another takes its sensors over', { timeout: 120000 }, async (t) => {
  const lab = await Laboratory.start();
  t.after(() => lab.close());
  const experiment = await lab.create();
  const ready = lab.next('sensor-ready');
  await lab.call('init-soft2-device-interface');
  await lab.call('add-soft2-device', { orderCode: 'HXL-TMP' });
  await ready;
  const { fileString } = await experiment.call('export', { name: 'a', format: 'xmbl' });
  const second = await lab.open('a', 'xmbl', fileString);
  assert.equal(second.sensors.size, 1);
  const [{ uniqueId, sensorInfo }] = second.sensors.values();
  assert.ok(sensorInfo.calibration);
  await second.call('zero-sensor', { sensorId: uniqueId, value: 1 });
});

test("a video's velocities get their trees", { timeout: 120000 }, async (t) => {
  const lab = await Laboratory.start({ shortName: 'YV' });
  t.after(() => lab.close());
  const experiment = await lab.create();
  await experiment.formulasParsed();
  const group = experiment.groups.get(experiment.column('X Velocity').groupId);
  assert.match(group.calcEquationStr, /^firstDerivative/);
  assert.equal(group.calcCustomEqNeedsParsing, false);
});
