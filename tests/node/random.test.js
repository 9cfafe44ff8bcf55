'use strict';

// Careless users at their tables. What was typed and measured, the export, the notifications, a
// plain evaluation and fresh columns with the same formulas must all agree, and go on doing so in a
// reopened file. QOR_SEED repeats one sequence.

const assert = require('node:assert/strict');
const { fork } = require('node:child_process');
const { test } = require('node:test');

const SEQUENCES = process.env.QOR_LONG_TESTS ? 2000 : 24;
const SIDE_BY_SIDE = 12; // most of a sequence's time is spent waiting for notifications

test('keeps a table right whatever is done to it', async () => {
  const one = Number(process.env.QOR_SEED);
  const seeds = one ? [one] : Array.from({ length: SEQUENCES }, (_, i) => i + 1);
  const failures = [];
  const work = () =>
    new Promise((resolve) => {
      const user = fork(require.resolve('./user'));
      let seed;
      user.on('message', (failure) => {
        if (failure) failures.push(failure);
        seed = seeds.shift();
        if (seed) user.send(seed);
        else user.disconnect();
      });
      user.on('exit', (code, signal) => {
        if (code !== 0) failures.push(`seed ${seed}: the module ended with ${signal ?? code}`);
        resolve();
      });
    });
  await Promise.all(Array.from({ length: Math.min(SIDE_BY_SIDE, seeds.length) }, work));
  assert.ok(failures.length === 0, `${failures.length} failed:\n${failures.join('\n\n')}`);
});
