'use strict';

// An experiment by hand: a cup of tea cools down. We import the readings, let the module compute
// how fast the tea cools, fit a curve, save everything and open it again.

const fs = require('fs');
const os = require('os');
const path = require('path');
const { Laboratory, asBytes } = require('./laboratory');
const { heading, plot, table } = require('./terminal');

const kNaturalExponent = 10; // A·exp(−C·x) + B, as the analysis methods number their models
const decimals = (digits) => ({ precision: digits, useSigFigs: false, useSciNotation: false });

// A cell without a value is null, and so is one that is still to be computed.
const isComplete = ({ values }, rows) => values.length === rows && !values.includes(null);

async function main() {
  const lab = new Laboratory();
  await lab.call('init', {
    sensorMap: {},
    appInfo: { platform: 'Macos', version: '1.0.0', shortName: 'KB' },
    featureFlags: { feature: [{ name: 'ff-example', description: '', enabled: true }] },
  });

  heading('Import the readings');
  const { experimentId } = await lab.call('import', {
    path: 'cooling-tea.csv',
    format: 'csv',
    content: fs.readFileSync(path.join(__dirname, 'cooling-tea.csv'), 'utf8'),
  });
  const [time, temperature] = lab.columnsOf(experimentId);
  await lab.until(() => temperature.values.length > 0);
  console.log(`${temperature.values.length} readings of "${time.name}" and "${temperature.name}".`);

  heading('Compute how fast the tea cools');
  // An application parses what its user types; this is the tree of
  // firstDerivative("Temperature", "Time").
  const column = ({ groupId }) => ({ type: 'STRING', columnGroupId: groupId });
  const { groupId } = await lab.call('create-user-calc-column', {
    experimentId,
    name: 'Cooling',
    unit: '°C/min',
    precision: decimals(2),
    previousId: temperature.id,
    calcEquation: 'custom',
    calcCoefficients: [],
    calcCustomEq: {
      equStr: 'firstDerivative("Temperature", "Time")',
      parsed: {
        expr: { type: 'FUNCTION', name: 'firstDerivative', args: [temperature, time].map(column) },
      },
    },
  });
  const cooling = lab.columnsOf(experimentId).find((one) => one.groupId === groupId);
  await lab.until(() => isComplete(cooling, time.values.length));
  table([
    { title: 'Time (min)', values: time.values, digits: 0 },
    { title: 'Temperature (°C)', values: temperature.values, digits: 1 },
    { title: 'Cooling (°C/min)', values: cooling.values, digits: 2 },
  ]);

  heading('Fit a curve');
  const fit = await lab.call('qora:compute-curve-fit', {
    type: kNaturalExponent,
    xVals: asBytes(time.values),
    yVals: asBytes(temperature.values),
  });
  const [a, b, c] = fit.coefficients;
  const curve = (x) => a * Math.exp(-c * x) + b;
  plot(time.values, temperature.values, curve);
  console.log(`Temperature = ${a.toFixed(1)}·exp(−${c.toFixed(4)}·Time) + ${b.toFixed(1)}`);
  console.log(`The room has ${b.toFixed(1)} °C; the readings lie ${fit.rmse.toFixed(2)} °C off.`);

  heading('Keep the curve and a note in the document');
  const { graphId } = await lab.call('add-graph', {
    experimentId, title: 'Cooling tea', baseColumnId: time.id, visible: true, points: true,
  });
  const trace = { baseColumnId: time.id, traceColumnId: temperature.id };
  await lab.call('add-graph-traces', {
    experimentId, graphId, traces: [{ ...trace, isRightAxisTrace: false }],
  });
  await lab.call('add-graph-curve-fit', {
    experimentId, graphId, ...trace, fitType: 'NATURAL_EXPONENT', coeffs: fit.coefficients,
    xMin: time.values[0], xMax: time.values.at(-1), rmse: fit.rmse,
    infoBox: { x: 40, y: 40, isCollapsed: false },
  });
  await lab.call('set-notes-state', {
    experimentId, text: 'Earl Grey, no milk.', visible: true,
  });

  const saved = await lab.call('export', { experimentId, name: 'tea', format: 'xmbl' });
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tea-'));
  const file = path.join(folder, 'tea.xml');
  fs.writeFileSync(file, saved.fileString);
  await lab.call('experiment-closing', { experimentId });
  console.log(`Saved ${saved.fileString.length} characters and closed the experiment.`);

  heading('Open it again');
  // Without "subset": null, graphs and fits would stay behind.
  const reopened = await lab.call('import', {
    path: file, format: 'xmbl', content: fs.readFileSync(file, 'utf8'), subset: null,
  });
  const id = { experimentId: reopened.experimentId };
  const columns = lab.columnsOf(reopened.experimentId);
  await lab.until(() => columns.every((one) => isComplete(one, time.values.length)));
  const notes = await lab.call('get-notes-state', id);
  const again = await lab.call('export', { ...id, name: 'tea', format: 'csv' });

  const lost = [time, temperature, cooling].filter((before) => {
    const after = columns.find(({ name }) => name === before.name);
    return !after || before.values.some((value, row) => value !== after.values[row]);
  });
  if (lost.length > 0) throw new Error(`Lost: ${lost.map(({ name }) => name).join(', ')}`);
  const graph = lab.graphsOf(reopened.experimentId).find(({ title }) => title === 'Cooling tea');
  if (String(graph?.curveFits?.[0]?.coeffs) !== String(fit.coefficients)) {
    throw new Error('Lost: the fit');
  }
  console.log(`${columns.length} columns with ${time.values.length} rows each, the graph ` +
    `"${graph.title}" and its fit: nothing was lost.`);
  console.log(`The note says "${notes.text}" As CSV it begins:`);
  console.log(again.fileString.split('\n').slice(0, 3).join('\n'));

  fs.rmSync(folder, { recursive: true });
  await lab.close();
}

main().catch((error) => {
  console.error(error);
  process.exit(1);
});
