'use strict';

// A sensor that the module knows only from the client's sensor map, calibrated from two points.

const { asBytes } = require('../laboratory');
const { collect, runTasks, setTimes, show } = require('./simulate');

const sensorMap = {
  sensor: [{
    'id': 'FEN-TEMP', '_name': 'Thermometer', 'auto-id': '60', 'type': 'analog',
    'typical-delta': '0.5', 'typical-duration': '180',
    'calibration': {
      'id': 'C', 'type': 'linear', 'k0': '-256', 'k1': '102.4',
      'calibrate': 'yes', 'zero': 'yes', 'meter': 'digital',
      'baseunit': {
        'id': 'C', '_column-name': 'Temperature', 'units': '°C', 'internal-units': 'C',
        'min-range': '0', 'max-range': '100', 'decimal-places': '1',
      },
      'unit': [{
        'id': 'K', '_column-name': 'Temperature', 'units': 'K', 'internal-units': 'K',
        'min-range': '273', 'max-range': '373', 'slope': '1', 'intercept': '273.15',
      }],
    },
  }],
};

// Stands for the user, who puts the probe into a bath and waits until its reading rests.
async function dip(lab, device, volts) {
  await lab.call('set-soft2-device-config', {
    deviceId: device.address, config: { channels: [{ function: 'const', coefficients: [volts] }] },
  });
  while ((await lab.next('sensor-live-voltage')).value !== volts);
}

async function calibrate(lab, experiment, device) {
  const [sensorId] = experiment.sensors.keys();
  await experiment.call('enable-live-voltage', { enable: true });
  await dip(lab, device, 2.5);
  const { value: inIce } = await lab.next('sensor-live-voltage');
  await dip(lab, device, 3.5);
  const { value: inSteam } = await lab.next('sensor-live-voltage');
  const { coeffs } = await experiment.call('calculate-calibration-coefficients', {
    sensorId, voltages: asBytes([inIce, inSteam]), references: asBytes([0, 100]),
  });
  await experiment.call('set-sensor-calibration', { sensorId, coeffs });

  await setTimes(experiment);
  await collect(lab, experiment);
  show(`With the coefficients ${coeffs.join(' and ')}`, experiment, ['Temperature']);

  await experiment.call('create-new-dataset');
  const { value } = await lab.next('dw:data-column-live-readout-changed');
  await experiment.call('zero-sensor', { sensorId, value });

  await collect(lab, experiment);
  show('Zeroed', experiment, ['Temperature']);
}

runTasks([['FEN-TEMP', calibrate]], sensorMap);
