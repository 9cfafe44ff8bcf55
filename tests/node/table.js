'use strict';

// An experiment's table as an application keeps it, from notifications alone, and as the export has
// it. Formulas are written as lists: ['+', X, ['mean', Y]], where X and Y are groups and a text is
// a constant's name.

const assert = require('node:assert/strict');
const { native } = require('./host');

const PATIENCE_MS = Number(process.env.QOR_PATIENCE_MS ?? 60000);
const precision = { precision: 3, useSciNotation: false, useSigFigs: true };
const OPERATORS = { '+': 'ADD', '-': 'SUB', '*': 'MULT', '/': 'DIV' };

function parsed(formula) {
  if (typeof formula === 'number') return { type: 'CONST', value: formula };
  if (typeof formula === 'string') return { type: 'VAR', name: formula };
  if (!Array.isArray(formula)) return { type: 'STRING', value: '', columnGroupId: formula.id };
  const [name, ...rest] = formula;
  const args = rest.map(parsed);
  if (!OPERATORS[name]) return { type: 'FUNCTION', name, args };
  const [left, right] = args.map((expr) => (expr.left ? { type: 'PARENS', expr } : expr));
  return { type: OPERATORS[name], left, right };
}

function formulaText(formula) {
  if (!Array.isArray(formula)) return formula.name ?? String(formula);
  const [name, ...args] = formula.map(formulaText);
  return OPERATORS[name] ? `(${args.join(name)})` : `${name}(${args})`;
}

const equation = (formula) => ({
  calcEquation: 'custom',
  calcCustomEq: { equStr: formulaText(formula), parsed: { expr: parsed(formula) } },
});

// The cells without the empty ones at the end; null for those in between.
function trimmed(cells) {
  const result = Array.from(cells, (cell) => (cell === '' || cell === ' ' ? null : (cell ?? null)));
  while (result.at(-1) === null) result.pop();
  return result;
}

// Infinities count as empty: JSON has none, and what becomes of one hangs on the order of steps.
function areClose(first, second, tolerance) {
  const finite = (cell) => (typeof cell === 'number' && !isFinite(cell) ? null : cell);
  const [a, b] = [first, second].map((cells) => trimmed(cells.map(finite)));
  const isClose = (x, y) =>
    x === y || (x !== null && y !== null && Math.abs(x - y) <= tolerance * (1 + Math.abs(x)));
  return a.length === b.length && a.every((cell, row) => isClose(cell, b[row]));
}

function readColumn(xml) {
  const field = (name) => xml.match(`<${name}>([^<]*)<`)?.[1] ?? '';
  const isText = field('ColumnDataType') === '4';
  const lines = field('ColumnCells').split('\n').slice(1, -1);
  const cells = lines.map((line) => {
    const text = line.replace(/^(Z[13] 1:)+/, '');
    if (text.trim() === '') return null;
    return isText ? text : Number(text.replace('inf', 'Infinity'));
  });
  const struck = [...lines.keys()].filter((row) => lines[row].startsWith('Z3 '));
  return {
    id: Number(field('ID')),
    groupId: Number(field('ColumnGroupID')),
    isText,
    cells,
    struck,
  };
}

// [{id, name, columns: [{id, groupId, isText, cells, struck}]}]
function readDataSets(xml) {
  return (xml.match(/<DataSet>[^]*?<\/DataSet>/g) ?? []).map((dataSet) => ({
    id: Number(dataSet.match(/<ID>(\d+)/)[1]),
    name: dataSet.match(/<DataSetName>([^<]*)/)[1],
    columns: (dataSet.match(/<DataColumn>[^]*?<\/DataColumn>/g) ?? []).map(readColumn),
  }));
}

// The module with any number of tables open at once.
class Application {
  #answers = new Map();
  #tables = new Map();
  #hasThermometer = false;
  #lastId = 0;

  // With a thermometer, which serves the table that was opened last.
  static async start({ hasThermometer = false } = {}) {
    const application = new Application();
    native.startup((text) => application.#receive(JSON.parse(text)));
    const feature = [{ name: 'test', description: '', enabled: true }];
    const appInfo = { shortName: 'KB' };
    await application.call('init', { sensorMap: {}, appInfo, featureFlags: { feature } });
    if (hasThermometer) {
      await application.call('init-soft2-device-interface');
      await application.call('add-soft2-device', { orderCode: 'HXL-TMP' });
    }
    application.#hasThermometer = hasThermometer;
    return application;
  }

  // The answer is {result} or {error}.
  call(method, params) {
    const id = ++this.#lastId;
    native.postMessage(JSON.stringify({ jsonrpc: '2.0', id, method, params }));
    return new Promise((resolve) => this.#answers.set(id, resolve));
  }

  // The table of a file, or a new one with one data set and the groups X and Y; with a thermometer,
  // Time and Temperature.
  async openTable(content) {
    const { result } = await (content
      ? this.call('import', { path: 'a', format: '', content, subset: null })
      : this.call('create-experiment'));
    const table = this.#table(result.experimentId);
    const sessionType = this.#hasThermometer ? 'DataCollection' : 'ManualEntry';
    if (this.#hasThermometer) await table.do('sw:ignore-added-sensors', { ignoreSensors: false });
    if (!content) await table.do('experiment-starting', { sessionType });
    else if (this.#hasThermometer) await table.do('experiment-restoring');
    if (this.#hasThermometer) await table.until(() => table.heard.includes('sensor-ready'));
    return table;
  }

  close() {
    native.shutdown(() => {});
  }

  #receive({ id, result, error, method, params }) {
    if (!method) return this.#answers.get(id)(error ? { error } : { result });
    for (const each of [params].flat()) this.#table(each?.experimentId).hear(method, each);
  }

  #table(experimentId) {
    const call = (method, params) => this.call(method, { experimentId, ...params });
    if (!this.#tables.has(experimentId)) this.#tables.set(experimentId, new Table(call));
    return this.#tables.get(experimentId);
  }
}

class Table {
  dataSets = []; // their ids, oldest first
  groups = {}; // {id, name} by name
  properties = {}; // of the groups, by id
  heard = []; // the names of all notifications
  #columns = new Map();
  #onNews = () => {};

  constructor(call) {
    this.call = call;
  }

  async do(method, params) {
    const { result, error } = await this.call(method, params);
    assert.equal(error, undefined, method);
    return result;
  }

  // What we have heard of a group's column; a data set is given by its position.
  column(group, dataSet = 0) {
    return [...this.#columns.values()].find(
      (column) => column.groupId === group.id && column.dataSetId === this.dataSets[dataSet],
    );
  }

  // A calculated group, or without a formula one to type into.
  async add(name, formula) {
    const common = { name, unit: '', automaticPrecision: true, precision };
    if (formula === undefined) await this.do('create-user-manual-column', common);
    else await this.do('create-user-calc-column', { ...common, ...equation(formula) });
    return this.groups[name];
  }

  change(group, formula) {
    return this.do('update-column-group', { groupId: group.id, properties: equation(formula) });
  }

  // `cells` is a list from row 0 on, or an object with rows as its keys.
  type(group, cells, dataSet = 0) {
    const values = Object.entries(cells).map(([row, value]) => [Number(row), value]);
    return this.do('update-column-values', { id: this.column(group, dataSet).id, values });
  }

  stream(group, cells, dataSet = 0) {
    const update = {
      dataSetId: this.dataSets[dataSet],
      groupId: group.id,
      rows: Object.keys(cells).map(Number),
      values: Object.values(cells),
      wholeColumnFlag: false,
    };
    return this.do('dw:stream-to-columns', { updates: [update] });
  }

  setType(group, type, dataSet = 0) {
    return this.do('change-column-data-type', { id: this.column(group, dataSet).id, type });
  }

  strike(row, count = 1, strikethrough = true, dataSet = 0) {
    return this.do('strike-rows', { dataSetId: this.dataSets[dataSet], row, count, strikethrough });
  }

  // A run into the latest data set.
  async collect(params) {
    const runs = () => this.heard.filter((name) => name === 'complete-collection').length;
    const before = runs();
    const triggering = { enabled: false };
    await this.do('set-collection-params', { mode: 'time-based', params: { ...params, triggering } });
    await this.do('start-measurements');
    await this.until(() => runs() > before);
    await this.do('stop-measurements');
  }

  async export() {
    return (await this.do('export', { name: 'a', format: 'xmbl' })).fileString;
  }

  // Exports at once and gives the data sets, when notifications have said the same. The export must
  // have been final: a second one finds nothing left to compute.
  async settled() {
    const exported = readDataSets(await this.export());
    const changes = () => this.heard.filter((name) => name === 'dw:data-column-updated').length;
    const before = changes();
    assert.deepEqual(readDataSets(await this.export()), exported, 'the export was not final');
    assert.equal(changes(), before, 'columns go on changing');
    await this.#agreement(exported.flatMap(({ columns }) => columns));
    return exported;
  }

  // The cells of a group's column, which export and notifications agree on.
  async cells(group, dataSet = 0) {
    const { columns } = (await this.settled())[dataSet];
    return trimmed(columns.find(({ groupId }) => groupId === group.id).cells);
  }

  hear(method, params) {
    this.heard.push(method);
    const column = this.#columns.get(params.columnId ?? params.id);
    switch (method) {
      case 'dw:data-set-added':
        this.dataSets.push(params.id);
        break;
      case 'dw:data-set-removed':
        this.dataSets = this.dataSets.filter((id) => id !== params.id);
        for (const { id, dataSetId } of this.#columns.values())
          if (dataSetId === params.id) this.#columns.delete(id);
        break;
      case 'dw:data-group-added':
      case 'dw:data-group-properties-changed': {
        // Who made it counts for formulas only, and not every document says it of typed columns.
        const { experimentId, calcUserEditable, ...properties } = params;
        this.properties[params.id] = properties;
        break;
      }
      case 'dw:data-column-added': {
        const { id, groupId, dataSetId, name, dataType, struckRows: struck } = params;
        if (this.groups[name]?.id !== groupId) this.groups[name] = { id: groupId, name };
        const isText = dataType === 'text';
        this.#columns.set(id, { id, groupId, dataSetId, isText, struck, cells: [] });
        break;
      }
      case 'dw:data-column-removed':
        this.#columns.delete(params.id);
        break;
      case 'dw:data-column-updated':
        if (column) column.isText = params.dataType === 'text';
        break;
      case 'dw:strikethrough-changed':
        if (column) column.struck = params.struckRows;
        break;
      case 'dw:data-column-values-updated':
        if (!column) break;
        if (params.wholeColumnFlag) column.cells = [];
        params.rows.forEach((row, i) => (column.cells[row] = params.values[i]));
    }
    this.#onNews();
  }

  // Waits for notifications after which that is so, but not for ever.
  async until(isSo) {
    await new Promise((resolve) => {
      const timer = setTimeout(resolve, PATIENCE_MS);
      this.#onNews = () => {
        if (!isSo()) return;
        clearTimeout(timer);
        resolve();
      };
      this.#onNews();
    });
    this.#onNews = () => {};
  }

  // Values come in their own time.
  async #agreement(exported) {
    const differs = ({ id, isText, cells, struck }) => {
      const heard = this.#columns.get(id);
      const isSame = heard?.isText === isText && String(heard.struck) === String(struck);
      return !isSame || !areClose(heard.cells, cells, 1e-15);
    };
    await this.until(() => !exported.some(differs));
    const wrong = exported.find(differs);
    const [column, heard] = [wrong, this.#columns.get(wrong?.id)].map((c) => JSON.stringify(c));
    assert.ok(!wrong, `exported ${column}\nheard    ${heard}`);
    assert.equal(this.#columns.size, exported.length);
  }
}

module.exports = { Application, areClose, formulaText };
