'use strict';

// Looks for real devices for some seconds (its argument; ten otherwise), connects those that it
// finds and prints their readings. It finds none before their maker's numbers stand in
// src/sdk_shared/Identifiers.h: those there are invented.

const { Laboratory } = require('../laboratory');

async function main(seconds) {
  const lab = await Laboratory.start();
  const experiment = await lab.create();
  const report = (error) => console.log(error.message);

  lab.on('device-connection-changed', ({ deviceName, state }) => console.log(deviceName, state));
  lab.on('devmgr:bluetooth-device-discovered', ({ id, deviceName }) => {
    console.log(`In the air: ${deviceName}`);
    experiment.call('connect-bluetooth-device', { deviceId: id }).catch(report);
  });
  lab.on('dw:data-column-live-readout-changed', ({ columnId, value, unit }) => {
    console.log(`${experiment.columns.get(columnId)?.name}: ${value} ${unit}`);
  });
  lab.on('device-error', ({ deviceName, errorStr }) => console.log(`${deviceName}: ${errorStr}`));

  await lab.call('start-bluetooth-discovery').catch(report);
  const polling = setInterval(() => experiment.call('-poll-devices').catch(report), 500);

  await new Promise((resolve) => setTimeout(resolve, 1000 * seconds));
  clearInterval(polling);
  console.log(`Sensors: ${experiment.sensors.size}`);
  if (experiment.sensors.size === 0) console.log('Are their numbers in src/sdk_shared/Identifiers.h?');
  await lab.close();
}

main(Number(process.argv[2] ?? 10));
