'use strict';

// Holds the tables of docs/reference against the module, in both directions.

const assert = require('node:assert/strict');
const fs = require('node:fs');
const path = require('node:path');
const { after, before, test } = require('node:test');
const { Host } = require('./host');

// The text of all files with that ending in those folders.
function read(ending, ...folders) {
  return folders
    .map((folder) => path.join(__dirname, '../..', folder))
    .flatMap((folder) => fs.readdirSync(folder).map((name) => path.join(folder, name)))
    .filter((file) => file.endsWith(ending))
    .map((file) => fs.readFileSync(file, 'utf8'))
    .join('\n');
}

const captures = (text, pattern) => [...text.matchAll(pattern)].map((match) => match[1]);
const distinct = (names) => [...new Set(names)].sort();

// The rows, as arrays of cells, of all tables whose first column has that heading.
function rowsOf(heading) {
  const tables = new RegExp(`^\\| ${heading} \\|.*\\n.*\\n((?:\\|.*\\n)+)`, 'gm');
  return captures(read('.md', 'docs/reference'), tables)
    .flatMap((table) => table.trim().split('\n'))
    .map((row) => row.split('|').map((cell) => cell.trim()))
    .map((cells) => cells.slice(1, -1));
}

let host;
before(() => {
  host = new Host();
});
after(() => host.close());

test('every method has one row, which says whether it needs an experiment', async () => {
  const documented = rowsOf('Method').map(([cell]) => cell);

  // Any word in quotes may name a method; the module knows. It refuses at once, so before the echo.
  const words = distinct([
    ...captures(read('.cpp', 'Node'), /"([\w:-]+)"/g),
    ...captures(documented.join(), /`([^`]+)`/g),
  ]);
  const idOf = (index) => 1000 + index;
  words.forEach((method, index) => {
    host.post(JSON.stringify({ jsonrpc: '2.0', id: idOf(index), method, params: {} }));
  });
  await host.call('echo');
  const answers = host.received.map((text) => JSON.parse(text));

  const registered = words.flatMap((method, index) => {
    const error = answers.find(({ id }) => id === idOf(index))?.error;
    if (error?.code === -32601) return [];
    return error?.message.includes('missing `experimentId`') ? `\`${method}\`` : `\`${method}\` †`;
  });
  assert.deepEqual(documented.sort(), registered.sort());
});

test('every notification has one row', () => {
  const sources = read('.cpp', 'Node', 'src/collection', 'src/experiment');
  const sent = captures(sources, /\b(?:Notify|SendNotification|SendDataSet)\(\s*"([^"]+)"/g);
  const documented = rowsOf('Notification').flatMap(([cell]) => captures(cell, /`([^`]+)`/g));
  assert.deepEqual(documented.sort(), distinct(sent));
});

test('every function of formulas has one row, with its arguments', async () => {
  await host.init();
  const { result: experiment } = await host.call('create-experiment');
  const { result: functions } = await host.call('get-calc-column-functions', experiment);
  const offered = functions.map(({ functionId, arguments: list }) => {
    const names = list.map(({ argId, isOptional }) => (isOptional ? `${argId}?` : argId));
    return `${functionId}(${names.join(', ')})`;
  });
  const documented = rowsOf('Function').flatMap(([cell, list]) =>
    captures(cell, /`([^`]+)`/g).map((name) => `${name}(${list})`),
  );
  assert.deepEqual(documented.sort(), offered.sort());
});
