'use strict';

// Experiments without sensors: a table that is typed and one that is imported, with a formula, a
// fit, and the file that keeps them.

const fs = require('fs');
const path = require('path');
const { Laboratory, asBytes } = require('../laboratory');

const precision = { precision: 2, useSigFigs: false, useSciNotation: false };

async function typeTable(lab) {
  const experiment = await lab.create('ManualEntry');
  const x = experiment.column('X');
  await experiment.call('update-column-group', {
    groupId: x.groupId, properties: { name: 'Length', units: 'm' },
  });
  await experiment.call('update-column-values', {
    id: x.id, values: [[0, 0.25], [1, '0.5'], [2, 1]],
  });
  await experiment.call('create-user-manual-column', {
    name: 'Period', unit: 's', precision, automaticPrecision: true, previousId: x.id,
  });
  await lab.until(() => x.values.length === 3);

  console.log(`Typed the lengths ${experiment.column('Length').values.join(', ')}.`);
  await lab.closeExperiment(experiment);
}

async function importTable(lab) {
  const file = path.join(__dirname, 'cooling-tea.csv');
  const experiment = await lab.open(file, 'csv', fs.readFileSync(file, 'utf8'));
  const { values } = experiment.column('Temperature');
  await lab.until(() => values.length > 0);

  console.log(`Imported ${values.length} temperatures.`);
  return experiment;
}

async function addFormula(lab, experiment) {
  await experiment.call('add-user-constant', { name: 'room', value: 22, units: '°C' });
  await experiment.call('create-user-calc-column', {
    name: 'Excess', unit: '°C', precision,
    calcEquation: 'custom',
    calcCustomEq: experiment.formula('"Temperature" - room'),
  });

  const { values } = experiment.column('Excess');
  await lab.until(() => values[0]);
  console.log(`At first the tea is ${values[0]} °C warmer than the room.`);
}

async function fitCurve(lab, experiment) {
  const time = experiment.column('Time');
  const temperature = experiment.column('Temperature');
  const fit = await lab.call('qora:compute-curve-fit', {
    type: 10, // A·exp(−C·x) + B
    xVals: asBytes(time.values),
    yVals: asBytes(temperature.values),
  });

  const trace = { baseColumnId: time.id, traceColumnId: temperature.id };
  const { graphId } = await experiment.call('add-graph', {
    title: 'Cooling tea', baseColumnId: time.id, visible: true,
  });
  await experiment.call('add-graph-traces', {
    graphId, traces: [{ ...trace, isRightAxisTrace: false }],
  });
  await experiment.call('add-graph-curve-fit', {
    graphId, ...trace, fitType: 'NATURAL_EXPONENT', coeffs: fit.coefficients, rmse: fit.rmse,
    xMin: 0, xMax: 60, infoBox: { x: 40, y: 40, isCollapsed: false },
  });
}

async function saveAndReopen(lab, experiment) {
  const { fileString } = await experiment.call('export', { name: 'tea', format: 'xmbl' });
  await lab.closeExperiment(experiment);
  const reopened = await lab.open('tea.xmbl', 'xmbl', fileString);

  const { curveFits } = [...reopened.graphs.values()].find(({ title }) => title === 'Cooling tea');
  console.log(`Reopened, the fit says that it cools to ${curveFits[0].coeffs[1].toFixed(0)} °C.`);

  const { id } = reopened.column('Temperature');
  await reopened.call('update-column-values', { id, values: [[0, 90]] });
  await lab.until(() => reopened.column('Excess').values[0] === 68);
  console.log('And the formula follows an edit.');
}

async function main() {
  const lab = await Laboratory.start();
  await typeTable(lab);
  const experiment = await importTable(lab);
  await addFormula(lab, experiment);
  await fitCurve(lab, experiment);
  await saveAndReopen(lab, experiment);
  await lab.close();
}

main();
