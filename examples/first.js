'use strict';

// The least that measures something.

const { Laboratory } = require('./laboratory');

Laboratory.start().then(async (lab) => { // sends "init", which must come first
  const experiment = await lab.create();
  const ready = lab.next('sensor-ready');
  await lab.call('init-soft2-device-interface');
  await lab.call('add-soft2-device', { orderCode: 'HXL-TMP' }); // a simulated thermometer
  await ready;
  await experiment.call('start-measurements');
  await lab.until(() => experiment.column('Temperature').values.length >= 3);
  await experiment.call('stop-measurements');
  console.log((await experiment.call('export', { name: 'first', format: 'csv' })).fileString);
  await lab.close();
});
