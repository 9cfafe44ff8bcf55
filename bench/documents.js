'use strict';

// Opening and saving a table of a million cells, against JSON.parse and JSON.stringify of the same
// table in this process, and closing it at once. Then how many notifications single edits make.

process.env.NATIVE_MODULES_LOG_LEVEL = '1';

const { performance } = require('node:perf_hooks');
const { setTimeout } = require('node:timers/promises');
const native = require('..');

const kRows = 100000;
const kColumns = 10;
const kRounds = 5;

const table = Array.from({ length: kRows }, (_, row) =>
  Array.from({ length: kColumns }, (_, column) =>
    column ? Math.sin(row / 100 + column) : row / 100,
  ),
);
const names = table[0].map((_, column) => `c${column}`).join();
const csv = `${names}\n${table.map((row) => row.join()).join('\n')}\n`;
const json = JSON.stringify(table);

const median = (times) => times.sort((a, b) => a - b)[times.length >> 1];

// The callback looks at the start of each text only: what the application does with it is its own.
let answered;
let reports = 0;
native.startup((text) => {
  if (text.includes('"dw:data-column-values-updated"')) ++reports;
  if (text.startsWith('{\n"id"') || text.startsWith('{\n"error"')) answered(text);
});
let lastId = 0;
function call(method, params) {
  const request = JSON.stringify({ jsonrpc: '2.0', id: ++lastId, method, params });
  const start = performance.now();
  return new Promise((resolve) => {
    answered = (text) => resolve({ time: performance.now() - start, text });
    native.postMessage(request);
  });
}

function time(work) {
  const start = performance.now();
  work();
  return performance.now() - start;
}

// The columns of an imported table always get the same ids.
async function edit() {
  await call('import', { path: 'a.csv', format: 'csv', content: 't,y\n0,1\n' });
  // Rows are reported at once until the client says that it has taken the document over.
  await call('experiment-restoring', { experimentId: 0 });
  await setTimeout(300);
  reports = 0;
  const start = performance.now();
  for (let row = 0; row < 1000; ++row) {
    await call('update-column-values', { experimentId: 0, id: 104, values: [[row, row]] });
    await setTimeout(Math.max(0, start + row - performance.now()));
  }
  const seconds = (performance.now() - start) / 1000;
  await setTimeout(300);
  const rate = (reports / seconds).toFixed(0);
  console.log(`1000 edits in ${seconds.toFixed(1)} s: ${rate} notifications a second (aim: 10)`);
}

async function main() {
  const feature = [{ name: 'bench', description: '', enabled: true }];
  await call('init', { sensorMap: {}, appInfo: { shortName: 'KB' }, featureFlags: { feature } });
  const times = { import: [], export: [], close: [], parse: [], stringify: [] };
  for (let round = 0; round < kRounds; ++round) {
    times.parse.push(time(() => JSON.parse(json)));
    times.stringify.push(time(() => JSON.stringify(table)));
    const opened = await call('import', { path: 'a.csv', format: 'csv', content: csv });
    const saved = await call('export', { experimentId: 0, name: 'a', format: 'xml' });
    if (opened.text.startsWith('{\n"error"') || saved.text.length < csv.length / 2)
      throw new Error(opened.text.slice(0, 200));
    times.import.push(opened.time);
    times.export.push(saved.time);
    await call('experiment-closing', { experimentId: 0 });
    await call('import', { path: 'a.csv', format: 'csv', content: csv });
    times.close.push((await call('experiment-closing', { experimentId: 0 })).time);
  }
  const report = (ours, floor, aim) => {
    const [a, b] = [median(times[ours]), median(times[floor])];
    console.log(
      `${ours}: ${a.toFixed(0)} ms, JSON.${floor}: ${b.toFixed(0)} ms, ` +
        `ratio ${(a / b).toFixed(1)} (aim: ${aim})`,
    );
  };
  report('import', 'parse', 4);
  report('export', 'stringify', 2);
  const share = median(times.close) / median(times.import);
  console.log(`closing at once: ${share.toFixed(2)} of the time to open (aim: 0.3)`);
  await edit();
  native.shutdown(() => {});
}

main();
