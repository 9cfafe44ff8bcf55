'use strict';

// The whole road, from the built module through the machine's own host to a device behind a rig.
// Its argument is the kind of device: newer-hid, newer-bulk or wireless.

process.env.NATIVE_MODULES_LOG_LEVEL ??= '1';

const assert = require('node:assert/strict');
const fs = require('node:fs');
const { Host } = require('../../node/host');

function tellRig(command) {
  const socket = Number(process.env.QOR_RIG);
  const answer = Buffer.alloc(256);
  fs.writeSync(socket, command);
  return answer.toString('utf8', 0, fs.readSync(socket, answer));
}

async function main(kind) {
  const host = new Host();
  let experimentId = 0;
  const call = async (method, params) => {
    const { result, error } = await host.call(method, { experimentId, ...params });
    assert.equal(error, undefined, method);
    return result;
  };
  const pollFor = async (notification) => {
    const polling = setInterval(() => call('-poll-devices'), 100);
    return host.notification(notification).finally(() => clearInterval(polling));
  };

  const name = 'ff-kb-use-rq7io-hxl-instrument-device-type'; // the type that has bulk pipes
  const features = [{ name, description: '', enabled: kind === 'newer-bulk' }];
  await host.init(features, { shortName: 'KB', version: '7.0.0', platform: 'Linux' });
  ({ experimentId } = await call('create-experiment'));
  await call('sw:ignore-added-sensors', { ignoreSensors: false });
  await call('experiment-starting');
  if (kind === 'wireless') {
    tellRig('place 1 newer');
    await call('start-bluetooth-discovery');
    const { id } = await pollFor('devmgr:bluetooth-device-discovered');
    await call('connect-bluetooth-device', { deviceId: id });
  } else {
    tellRig(`plug 2 ${kind}`);
    await pollFor('devmgr:usb-device-added');
  }
  await host.notification('sensor-ready');
  await host.notification('sensor-ready');

  const { params } = await host.notification('settings-changed');
  await call('set-collection-params', { mode: 'time-based', params: { ...params, delta: 0.5, duration: 1 } });
  await call('start-measurements');
  await host.notification('complete-collection');
  await call('stop-measurements');
  await host.notification('collection-ended');

  const { fileString } = await call('export', { name: 'rig', format: 'csv' });
  const rows = fileString.trim().split(/\r?\n/).slice(1);
  assert.deepEqual(rows.map((row) => row.split(',').map(parseFloat)), [[0, 1, 10], [0.5, 2, NaN], [1, 3, 30]]);

  await call('uninit');
  if (kind === 'wireless') {
    while (tellRig('linked 1') !== 'no') await new Promise((resolve) => setTimeout(resolve, 10));
  }
  host.close();
}

setTimeout(() => assert.fail('It took more than a minute'), 60000).unref();
main(process.argv[2]);
