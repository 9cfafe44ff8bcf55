'use strict';

// A weight swings on a spring above a simulated motion detector. We watch the run, fit its curve,
// save the experiment and open it again.

process.env.QOR_NO_HARDWARE = '1'; // a sensor that is plugged in would join the run

const assert = require('assert/strict');
const fs = require('fs');
const os = require('os');
const path = require('path');
const { Laboratory, asBytes } = require('./laboratory');
const { collect } = require('./tasks/simulate');
const { animate, heading, plot, print, sideBySide, styled } = require('./terminal');

const kSine = 14; // A·sin(B·x + C) + D
const kColumns = ['Time', 'Position', 'Velocity', 'Acceleration'];

const valuesOf = (experiment) => kColumns.map((name) => experiment.column(name).values);

async function plugIn(lab, experiment) {
  const ready = lab.next('sensor-ready');
  await lab.call('init-soft2-device-interface');
  await lab.call('add-soft2-device', { orderCode: 'HXL-MD' });
  await ready;
  await experiment.formulasParsed();
  const { delta, duration } = experiment.settings.params;
  console.log(`A simulated motion detector reads ${1 / delta} times a second for ${duration} s.\n`);
}

function picture(experiment) {
  const [xs, positions, velocities] = valuesOf(experiment);
  const panel = (name, unit, ys, range, style) => plot({
    title: `${name} ${ys.findLast(Number.isFinite)?.toFixed(3).padStart(6) ?? '     –'} ${unit}`,
    curves: [{ xs, ys, style, joined: true }],
    seconds: experiment.settings.params.duration,
    range,
    share: 1 / 2,
  });
  return sideBySide(
    panel('Position', 'm', positions, [0, 2], 'cyan'),
    panel('Velocity', 'm/s', velocities, [-2, 2], 'yellow'),
  );
}

// Fits the positions, and keeps the fit on a graph in the document.
async function fitSine(lab, experiment) {
  const [time, position] = ['Time', 'Position'].map((name) => experiment.column(name));
  const fit = await lab.call('qora:compute-curve-fit', {
    type: kSine, xVals: asBytes(time.values), yVals: asBytes(position.values),
  });
  const trace = { baseColumnId: time.id, traceColumnId: position.id };
  const { graphId } = await experiment.call('add-graph', {
    title: 'Spring', baseColumnId: time.id, visible: true,
  });
  await experiment.call('add-graph-traces', {
    graphId, traces: [{ ...trace, isRightAxisTrace: false }],
  });
  await experiment.call('add-graph-curve-fit', {
    graphId, ...trace, fitType: 'SINE', coeffs: fit.coefficients, rmse: fit.rmse,
    xMin: time.values[0], xMax: time.values.at(-1), infoBox: { x: 40, y: 40, isCollapsed: false },
  });
  return fit.coefficients;
}

function showFit(experiment, [a, b, c, d]) {
  const [xs, ys] = valuesOf(experiment);
  const future = xs.filter((_, row) => row % 2 === 0).map((x) => x + xs.at(-1));
  const number = (value) => Math.abs(value).toFixed(3);
  const term = (value) => `${value < -0.0005 ? '−' : '+'} ${number(value)}`;
  print(plot({
    title: `Position = ${a.toFixed(3)}·sin(${number(b)}·Time ${term(c)}) ${term(d)}`,
    curves: [
      { xs, ys, style: 'cyan', joined: true },
      { xs: future, ys: future.map((x) => a * Math.sin(b * x + c) + d), style: 'green' },
    ],
    seconds: future.at(-1),
    range: [0, 2],
    rows: 7,
  }));
  const period = number((2 * Math.PI) / b);
  console.log(`\nOne swing takes ${period} s. The dots are where the fit says it goes next.`);
}

async function saveAndReopen(lab, experiment) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'spring-'));
  const file = path.join(folder, 'spring.xmbl');
  try {
    const { fileString } = await experiment.call('export', { name: 'spring', format: 'xmbl' });
    fs.writeFileSync(file, fileString);
    await lab.closeExperiment(experiment);
    console.log(`Saved ${fs.statSync(file).size} bytes and closed the experiment.`);
    return await lab.open(file, 'xmbl', fs.readFileSync(file, 'utf8'));
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
}

async function compare(lab, before, after, coefficients) {
  const passed = (text) => console.log(`${styled('green', '✓')} ${text}`);
  const rows = before.column('Time').values.length;
  await lab.until(() => valuesOf(after).every(({ length }) => length > 0));

  assert.deepEqual(valuesOf(after), valuesOf(before));
  passed(`${kColumns.join(', ')}: all ${kColumns.length * rows} values are the same.`);

  const graph = [...after.graphs.values()].find(({ title }) => title === 'Spring');
  assert.deepEqual(graph?.curveFits?.[0]?.coeffs, coefficients);
  passed('The graph has its fit.');

  assert.ok(after.sensors.has(after.groups.get(after.column('Position').groupId).sensorId));
  assert.equal(after.columns.size, kColumns.length);
  assert.ok([...after.groups.values()].every((group) => !group.calcCustomEqNeedsParsing));
  passed('The detector has found its column again, and the formulas are ready.');
}

async function main() {
  const lab = await Laboratory.start();
  const experiment = await lab.create();

  heading('A weight on a spring');
  await plugIn(lab, experiment);
  await animate(() => picture(experiment), collect(lab, experiment));

  heading('Fit a curve');
  const coefficients = await fitSine(lab, experiment);
  showFit(experiment, coefficients);

  heading('Save it and open it again');
  const [reopened] = await Promise.all([saveAndReopen(lab, experiment), lab.next('sensor-ready')]);
  await compare(lab, experiment, reopened, coefficients);
  await lab.close();
}

main();
