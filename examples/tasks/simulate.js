'use strict';

// What the tasks with simulated devices share.

const { Laboratory } = require('../laboratory');

// Resolves to the device's record when its sensor has a column. `address` is what the "soft2"
// methods call its id.
async function plugIn(lab, orderCode) {
  const added = lab.next('devmgr:usb-device-added');
  const ready = lab.next('sensor-ready');
  const { deviceId } = await lab.call('add-soft2-device', { orderCode });
  await ready;
  return { ...(await added), address: deviceId };
}

// Gives each task an experiment of its own, with one device.
async function runTasks(tasks, sensorMap) {
  const lab = await Laboratory.start({ sensorMap });
  await lab.call('init-soft2-device-interface');
  for (const [orderCode, task] of tasks) {
    const experiment = await lab.create();
    const device = await plugIn(lab, orderCode);
    await task(lab, experiment, device);
    await lab.call('remove-soft2-device', { deviceId: device.address });
    await lab.closeExperiment(experiment);
  }
  await lab.close();
}

async function collect(lab, experiment) {
  const complete = lab.next('complete-collection');
  await experiment.call('start-measurements');
  await complete;
  await experiment.call('stop-measurements');
}

async function setTimes(experiment, changes) {
  await experiment.call('set-collection-params', {
    mode: 'time-based',
    params: {
      delta: 0.1, duration: 0.3, units: 's', continuous: false, remoteLogging: false,
      triggering: { enabled: false },
      ...changes,
    },
  });
}

// Prints the first rows of the newest run.
function show(title, experiment, names, rows = 4) {
  const cells = (name) => experiment.column(name).values.slice(0, rows)
    .map((value) => (typeof value === 'number' ? Number(value.toFixed(3)) : value ?? '–'));
  console.log(`${title}: ${names.map((name) => `${name} ${cells(name).join(' ')}`).join('; ')}`);
}

module.exports = { collect, runTasks, setTimes, show };
