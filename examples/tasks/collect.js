'use strict';

// A short run in each mode, with simulated devices.

const { collect, runTasks, setTimes, show } = require('./simulate');

async function byTime(lab, experiment) {
  await setTimes(experiment);
  await collect(lab, experiment);
  show('By time', experiment, ['Time', 'Temperature']);

  const [sensor] = experiment.sensors.keys();
  await experiment.call('create-new-dataset');
  await setTimes(experiment, {
    triggering: { enabled: true, sensor, slope: 1, threshold: 0.04, prestore: 2 },
  });
  await collect(lab, experiment);

  show('Triggered', experiment, ['Time', 'Temperature']);
}

async function byEvents(lab, experiment) {
  await experiment.call('set-collection-params', {
    mode: 'events-with-entry', params: { delta: 0.25 },
  });
  await experiment.call('start-measurements');
  for (const entry of [10, 20]) {
    const kept = lab.next('keep-values-ready');
    await experiment.call('keep-event', { timestamp: Date.now(), accumulate: 0, average: false });
    const readings = Object.entries((await kept).values).map(([id, value]) => [Number(id), value]);
    await experiment.call('add-event-data', {
      id: experiment.column('Event').id, value: entry, readings,
    });
  }
  await experiment.call('stop-measurements');

  show('By events', experiment, ['Event', 'Temperature']);
}

async function byDrops(lab, experiment) {
  await experiment.call('start-measurements');
  await lab.until(() => experiment.column('Volume').values.length >= 4);
  await experiment.call('stop-measurements');

  show(`In mode ${experiment.settings.mode}`, experiment, ['Volume']);
}

async function byGates(lab, experiment, device) {
  const ready = lab.next('sensor-ready');
  for (const [channelId, enable] of [[1, false], [4, true]]) {
    await experiment.call('enable-device-channel', { deviceId: device.id, channelId, enable });
  }
  await ready;

  await experiment.call('set-collection-params', {
    mode: 'photogate-timing',
    params: { subMode: 'gate', numEvents: 4, params: { flagWidth: 0.05, units: 'm' } },
  });
  await experiment.formulasParsed();
  await collect(lab, experiment);

  show('By gates', experiment, ['Time', 'Gate 1 State', 'Velocity']);
}

async function onTheDevice(lab, experiment, device) {
  await setTimes(experiment, { duration: 3600, remoteLogging: true });
  await experiment.call('prepare-remote-logging', {
    deviceId: device.id, config: experiment.settings.params,
  });
  await experiment.call('start-measurements');

  await new Promise((resolve) => setTimeout(resolve, 500));

  await experiment.call('stop-measurements');
  await experiment.call('retrieve-logged-data', {
    deviceId: device.id, runNumber: 0, deleteDataAfterRetrieval: true,
  });
  await lab.until(() => experiment.column('Temperature').values.length > 0);

  show('Logged', experiment, ['Time', 'Temperature']);
}

runTasks([
  ['HXL-TMP', byTime],
  ['HXL-TMP', byEvents],
  ['HXL-DC', byDrops],
  ['HXL-QPG', byGates],
  ['HXL-TMP', onTheDevice],
]);
