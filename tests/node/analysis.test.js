'use strict';

process.env.NATIVE_MODULES_LOG_LEVEL = '3';

const assert = require('node:assert/strict');
const { after, before, test } = require('node:test');
const { Host } = require('./host');

// Numbers as the methods take them: the bytes of doubles.
const doubles = (...values) => ({
  __array_buffer__: [...new Uint8Array(Float64Array.from(values).buffer)],
});
const sequence = (count, value) => Array.from({ length: count }, (_, i) => value(i));
const near = (actual, expected, tolerance) =>
  assert.ok(Math.abs(actual - expected) <= tolerance, `${actual} is not near ${expected}`);

let host;
before(() => (host = new Host()));
after(() => host.close());

const result = (method, params) => host.result(`qora:${method}`, params);
const fit = (type, x, y, more) =>
  result('compute-curve-fit', { type, xVals: doubles(...x), yVals: doubles(...y), ...more });

test('refuses everything before "init"', async () => {
  for (const method of ['compute-curve-fit', 'compute-fft', 'set-use-radians'])
    assert.deepEqual(await host.call(`qora:${method}`, {}), {
      error: { code: -32000, message: 'Module is uninitialized.' },
    });
  await host.init();
});

test('fits a line, and says why it fits nothing', async () => {
  assert.deepEqual(await fit(2, [0, 1, 2], [1, 3, 5]), {
    rmse: 0,
    coefficients: [2, 1],
    uncertainties: [0, 0],
    linear: { slope: 2, intercept: 1, minX: 0, maxX: 2, minY: 1, maxY: 5, correlation: 1 },
  });
  for (const type of [0, 4])
    assert.deepEqual(await fit(type, [0, 1, 2], [1, 3, 5]), {
      errorCode: 1,
      error: 'QORANALYSIS_ERR_TOO_FEW_POINTS',
    });
  assert.equal((await fit(3, [0, 1, 2], [0, 1, 4])).rmse, null); // as many points as coefficients
  assert.equal((await fit(2, [0, 1, 2], [1, 3, 5], { wVals: doubles(1, 1) })).rmse, 0);
  assert.equal((await host.call('qora:compute-curve-fit', [])).error.code, -32602);
});

test('fits angles in the unit that was set', async () => {
  const x = sequence(150, (i) => 20 + 0.1 * i);
  const y = x.map((value) => 3 * Math.sin(1.7 * value + 0.5) + 1);
  const radians = await fit(14, x, y);
  near(radians.coefficients[1], 1.7, 1e-6);
  assert.equal(await result('set-use-radians', false), null);
  const degrees = await fit(14, x, y);
  for (const i of [1, 2])
    near(degrees.coefficients[i] / radians.coefficients[i], 57.2958, 1e-4);
  const { values } = await result('calc-fit-values', {
    type: 14,
    values: doubles(30, 90),
    coeffs: [1, 1, 0, 0],
  });
  near(values[0], 0.5, 1e-12);
  assert.equal(await result('set-use-radians', true), null);
});

test('gives the values of a model', async () => {
  const values = async (type, coeffs, more) =>
    (await result('calc-fit-values', { type, coeffs, values: doubles(1, 2, 3), ...more })).values;
  assert.deepEqual(await values(1, [2]), [2, 4, 6]);
  assert.deepEqual(await values(2, [2]), [2, 4, 6]);
  assert.deepEqual(await values(4, [5, 5]), [1, 2, 3]);
  assert.deepEqual(await values(11, [1, -1]), [null, null, null]);
  const { handle } = await result('parse-equation', 'A*x^2+B');
  assert.deepEqual(await values(21, [2, 1], { handle }), [3, 9, 19]);
  await result('release-handle', handle);
});

test('parses, fits and releases typed equations', async () => {
  const sine = await result('parse-equation', 'A*sin(Bx+C)+D');
  assert.deepEqual(sine, {
    handle: sine.handle,
    coefficients: ['A', 'B', 'C', 'D'],
    isTrig: true,
    equation: 'A * sin(B * x + C) + D',
  });
  assert.deepEqual(await result('release-handle', sine.handle), {});
  assert.deepEqual(await result('release-handle', sine.handle), {
    error: 11,
    errorStr: 'QORANALYSIS_ERR_BAD_HANDLE',
  });
  for (const [equation, error, errorPos] of [
    ['A;x', 4, 2],
    ['A*(x', 5, 3],
    ['x+', 5, 2],
    ['2 3', 5, 1],
    ['x^2', 6, -1],
    ['A+B', 7, -1],
    [`${'-('.repeat(1e5)}A*x${')'.repeat(1e5)}`, 5],
  ]) {
    const refused = await result('parse-equation', equation);
    assert.equal(refused.error, error);
    if (errorPos !== undefined) assert.equal(refused.errorPos, errorPos);
    assert.equal(refused.equation, equation);
  }

  const name = 'Geschwindigkeitsänderung'; // whole, however long
  const { handle, coefficients, equation } = await result('parse-equation', `${name}*t^B+x`);
  assert.deepEqual(coefficients, [name, 't', 'B']);
  assert.equal(equation, `${name} * t ^ B + x`);
  await result('release-handle', handle);

  const decay = await result('parse-equation', 'A*exp(-B*x)+C');
  const x = sequence(100, (i) => 0.05 * i);
  const fitted = await fit(21, x, x.map((value) => 5 * Math.exp(-1.3 * value) + 2), {
    handle: decay.handle,
  });
  [5, 1.3, 2].forEach((truth, i) => near(fitted.coefficients[i], truth, 1e-6));
  await result('release-handle', decay.handle);
});

test('answers a fit of 20 coefficients within seconds', async () => {
  const terms = sequence(20, (i) => `a${i}*cos(${i}*x)`);
  const { handle } = await result('parse-equation', terms.join('+'));
  const x = sequence(100, (i) => 0.03 * i);
  const start = Date.now();
  const { rmse } = await fit(21, x, x.map(Math.exp), { handle });
  assert.ok(rmse < 0.01);
  assert.ok(Date.now() - start < 10000);
  await result('release-handle', handle);
});

test('computes a spectrum', async () => {
  const x = sequence(1000, (i) => 0.001 * i);
  const spectrum = await result('compute-fft', {
    xVals: doubles(...x),
    yVals: doubles(...x.map((value) => Math.sin(2 * Math.PI * 4.8828125 * value))),
    removeLinear: true,
    filterType: 'WINDOW_HANN',
  });
  near(spectrum.binWidth, 0.48828125, 1e-12);
  near(spectrum.peakFrequency, 4.8828125, 1e-11);
  assert.equal(spectrum.amplitudeVals.length, 1000);
  assert.equal(spectrum.frequencyVals.length, 1000);
  assert.deepEqual(
    await result('compute-fft', { xVals: doubles(1), yVals: doubles(1), filterType: 'NONE' }),
    { errorCode: 10, error: 'QORANALYSIS_ERR_DELTA_ZERO' },
  );
});

test('counts a histogram', async () => {
  const histogram = (binWidth, ...values) =>
    result('compute-histogram', { inputValues: doubles(...values), binWidth, binStart: 0 });
  assert.deepEqual(await histogram(1, 1, 2, 3), { bins: [1.5, 2.5, 3.5], counts: [1, 1, 1] });
  assert.deepEqual((await histogram(1e8, 0.95e8, 1.5e8, 2.5e8)).counts, [1, 1, 1]);
  assert.deepEqual(await histogram(1), { bins: [], counts: [] });
});
