'use strict';

process.env.NATIVE_MODULES_LOG_LEVEL = '1';

const assert = require('node:assert/strict');
const { test } = require('node:test');
const { Host } = require('./host');

const count = (text, part) => text.split(part).length - 1;

test('the video application starts with a movie and an object, and mends a movie without one', async (t) => {
  const host = new Host();
  t.after(() => host.close());
  await host.init(undefined, { shortName: 'YV' });
  const call = (method, params) => host.result(method, { experimentId: 0, ...params });
  await call('create-experiment');
  await call('experiment-starting', { sessionType: 'DataCollection' });
  await call('experiment-starting', { sessionType: 'DataCollection' });

  const csv = await call('export', { name: 'ball', format: 'csv' });
  assert.deepEqual(csv.fileString.match(/(?<=:)[A-Za-z ]+(?=\()/g), ['Time', 'X', 'Y', 'X Velocity', 'Y Velocity']);
  const { fileString: content } = await call('export', { name: 'ball', format: 'ymbl' });
  assert.equal(count(content, '<PageMovie>'), 1);
  assert.equal(count(content, '<VAMovieObjectTrace>'), 1);

  const bare = content.replace(/<VAMovieObjectTrace>.*<\/VAMovieObjectTrace>/s, '');
  assert.equal(count(bare, 'Object 1'), 0);
  await call('import', { path: 'ball.ymbl', format: 'ymbl', content: bare, subset: null });
  const video = await host.notification('dw:data-video-updated');
  const [{ name, mass, units }, ...others] = Object.values(video.objectTraces);
  assert.deepEqual({ name, mass, units, others }, { name: 'Object 1', mass: 1, units: 'g', others: [] });
  assert.equal(count((await call('export', { name: 'ball', format: 'ymbl' })).fileString, 'Object 1'), 1);
});
