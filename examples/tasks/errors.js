'use strict';

// Four requests that fail, each in its own way.

const { Laboratory } = require('../laboratory');

async function main() {
  const lab = await Laboratory.start();
  const experiment = await lab.create();

  const report = ({ code, message }) => console.log(code, message);
  await lab.call('make-tea').catch(report);
  await lab.call('start-measurements').catch(report);
  await experiment.call('update-column-values', { id: 'X' }).catch(report);
  await experiment.call('start-measurements').catch(report);

  await lab.close();
}

main();
