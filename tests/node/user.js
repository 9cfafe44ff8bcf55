'use strict';

// A careless user at a table with a thermometer, in a process of their own: sensors serve one
// experiment at a time. Gets numbers, does the sequence of edits that each stands for, and answers
// with what went wrong, or null.

process.env.NATIVE_MODULES_LOG_LEVEL = '0';

const assert = require('node:assert/strict');
const { PlainTable, isCircular } = require('./plain');
const { Application, areClose, formulaText } = require('./table');

const TYPO = 'oops';
const TYPED = ['X', 'Y', 'Z'];
const MEASURED = ['Time', 'Temperature'];
const RUN = { delta: 0.05, duration: 0.15, units: 's', continuous: false, remoteLogging: false };
const RUN_LENGTH = 4;

// Functions that the plain evaluation knows, and others, which only fresh columns check.
// Arguments: e any formula, c a column, o an offset, i 1 to 3, j 3 or 4, f a cut-off, k the
// constant, s the length of a typed column: results grow with the rows that a formula adds.
const PLAIN = `+:ee -:ee *:ke /:ec rowNumber: sum:c value:oc delta:c smoothAve:c smoothAve:e mean:c
  mean:e median:e max:c numRows:c analysis:cij analysis:cij dataSets:c`;
const OTHERS = `constant:ic constant:ei step:iicii stepColumnBased:ciiii timeDecayFilter:eci
  lowPassFilter:ccif bandStopFilter:ccifi firstDerivative:ec secondDerivative:cc integral:ec rms:e
  firstDerivativeTimeShift:cc collapse:e collapseIndirect:cc interpolate:cc subset:cii
  max2:ee rate:cci DEBlockToBlock:ccc analysis:cis dataSets:cij value:se delta:e`;
const templates = (text) => text.split(/\s+/).map((entry) => entry.split(':'));

function assertClose(actual, expected, what) {
  assert.ok(areClose(actual, expected, 1e-8), `${what}\n  is  ${actual}\n  not ${expected}`);
}

class User {
  steps = [];
  formulas = new Map();
  constants = { k: 2 };
  typed = []; // for each data set: {rows, columns: {NAME: {isText, cells, struck}}}
  latest = 0; // the data set that runs go to
  #state;
  #lastName = 0;

  constructor(application, seed) {
    this.application = application;
    this.#state = Math.imul(seed, 2654435761);
  }

  async run() {
    this.table = await this.application.openTable();
    for (const name of TYPED) await this.table.add(name);
    this.constantId = await this.table.do('add-user-constant', { name: 'k', value: 2 });
    this.#addEmptyDataSet();
    for (let round = 0; round < 6; ++round) {
      if (round === 3) await this.#reopen();
      for (let i = this.#below(8); i >= 0; --i) await this.#act();
      await this.#check();
    }
    await this.#reopen();
    await this.#compareWithFreshColumns();
  }

  #below(end) {
    this.#state = (Math.imul(this.#state, 1664525) + 1013904223) >>> 0;
    return Math.floor((this.#state / 2 ** 32) * end);
  }
  #pick(list) {
    return list[this.#below(list.length)];
  }
  #groups(isWanted = () => true) {
    return Object.values(this.table.groups).filter(({ id }) => isWanted(this.formulas.has(id)));
  }

  #formula(depth) {
    if (depth === 0) return this.#pick(this.#groups());
    const [name, kinds] = this.#pick(templates(this.#below(3) ? PLAIN : OTHERS));
    const argument = {
      e: () => this.#formula(this.#below(3) ? depth - 1 : 0),
      c: () =>
        this.#pick(this.#groups(this.#below(2) ? (isCalculated) => !isCalculated : undefined)),
      o: () => this.#below(5) - 2,
      i: () => 1 + this.#below(3),
      j: () => 3 + this.#below(2),
      f: () => 0.1,
      k: () => 'k',
      s: () => ['numRows', this.table.groups[this.#pick(TYPED)]],
    };
    return [name, ...[...kinds].map((kind) => argument[kind]())];
  }

  #addEmptyDataSet() {
    const column = (name) => [name, { isText: false, cells: [], struck: new Set() }];
    const columns = Object.fromEntries([...MEASURED, ...TYPED].map(column));
    this.typed.push({ rows: 0, columns });
    this.latest = this.typed.length - 1;
  }

  // Does one thing to some data set, and notes in `typed` what must come of it.
  #act() {
    const at = this.#below(this.typed.length);
    const dataSet = this.typed[at];
    const group = this.table.groups[this.#pick(TYPED)];
    const calculated = this.#pick(this.#groups((isCalculated) => isCalculated));
    const number = () => (this.#below(6) ? this.#below(41) / 4 - 2 : null);
    const actions = [
      [8, () => this.#write('type', group, at, number)],
      [2, () => this.#write('stream', group, at, number)],
      [1, () => this.#write('type', group, at, () => this.#pick([TYPO, 1.5]))],
      [2, () => this.#setType(group, at, this.#below(4) === 0)],
      [
        4,
        () => this.#strike(at, this.#below(dataSet.rows), 1 + this.#below(3), this.#below(3) > 0),
      ],
      [1, () => this.#setRows('clear-dataset', at, 0)],
      [1, () => this.#setRows('dw:prepare-dataset-for-stream', at, this.#below(dataSet.rows + 4))],
      [this.typed.length < 3 ? 2 : 0, () => this.#addDataSet()],
      [at !== this.latest ? 1 : 0, () => this.#removeDataSet(at)],
      [at !== this.latest ? 1 : 0, () => this.#setLatest(at)],
      [2, () => this.#collect()],
      [1, () => this.#renameDataSet(at, `Run ${++this.#lastName}`)],
      [1, () => this.#setConstant(this.#below(4))],
      [this.formulas.size < 6 ? 7 : 0, () => this.#add(`C${++this.#lastName}`, this.#formula(3))],
      [calculated ? 3 : 0, () => this.#change(calculated, this.#formula(3))],
      [
        calculated ? 1 : 0,
        () => this.#typeOverResult(calculated, at, this.#below(dataSet.rows + 2)),
      ],
      [calculated ? 1 : 0, () => this.#remove(calculated)],
    ];
    return this.#pick(actions.flatMap(([weight, action]) => Array(weight).fill(action)))();
  }

  // Some neighbouring cells, now and then past the column's end.
  #write(method, group, at, value) {
    const column = this.typed[at].columns[group.name];
    const first = this.#below(column.cells.length + 1) + (this.#below(4) ? 0 : this.#below(12));
    const cells = {};
    for (let row = first + this.#below(6); row >= first; --row)
      column.cells[row] = cells[row] = value();
    column.isText ||= Object.values(cells).includes(TYPO);
    this.typed[at].rows = Math.max(this.typed[at].rows, column.cells.length);
    this.steps.push(`[${at}] ${method} ${group.name} ${JSON.stringify(cells)}`);
    return this.table[method](group, cells, at);
  }

  #typeOverResult(group, at, row) {
    this.steps.push(`[${at}] type into ${group.name}, row ${row}`);
    this.typed[at].rows = Math.max(this.typed[at].rows, row + 1);
    return this.table.type(group, { [row]: 99 }, at);
  }

  #setType(group, at, isText) {
    this.steps.push(`[${at}] ${group.name} is text: ${isText}`);
    const column = this.typed[at].columns[group.name];
    column.isText = isText;
    if (!isText) column.cells = column.cells.map((cell) => (cell === TYPO ? null : cell));
    return this.table.setType(group, isText ? 'text' : 'numeric', at);
  }

  #strike(at, first, count, strikes) {
    this.steps.push(`[${at}] strike ${count} from ${first}: ${strikes}`);
    for (const { cells, struck } of Object.values(this.typed[at].columns))
      for (let row = first; row < Math.min(first + count, cells.length); ++row)
        struck[strikes ? 'add' : 'delete'](row);
    return this.table.strike(first, count, strikes, at);
  }

  #setRows(method, at, length) {
    this.steps.push(`[${at}] ${method} ${length}`);
    this.typed[at].rows = length;
    for (const { cells, struck } of Object.values(this.typed[at].columns)) {
      cells.splice(length);
      for (const row of struck) if (row >= length) struck.delete(row);
    }
    return this.table.do(method, { datasetId: this.table.dataSets[at], length });
  }

  async #addDataSet() {
    this.steps.push('new data set');
    this.#addEmptyDataSet();
    await this.table.do('create-new-dataset');
    for (const [name, column] of Object.entries(this.typed.at(-1).columns))
      column.isText = this.table.column(this.table.groups[name], this.typed.length - 1).isText;
  }

  #removeDataSet(at) {
    this.steps.push(`[${at}] remove data set`);
    this.typed.splice(at, 1);
    if (this.latest > at) --this.latest;
    return this.table.do('remove-dataset', { datasetId: this.table.dataSets[at] });
  }

  #setLatest(at) {
    this.steps.push(`[${at}] is the latest`);
    this.latest = at;
    return this.table.do('dw:set-latest-dataset', { dataSetId: this.table.dataSets[at] });
  }

  // A data set takes one run.
  async #collect() {
    if (this.typed[this.latest].columns.Time.cells.length) await this.#addDataSet();
    const at = this.latest;
    this.steps.push(`[${at}] collect`);
    await this.table.collect(RUN);
    const { columns } = this.typed[at];
    columns.Time.cells = Array.from({ length: RUN_LENGTH }, (_, row) => row * RUN.delta);
    columns.Temperature.cells = await this.table.cells(this.table.groups.Temperature, at);
    assert.equal(columns.Temperature.cells.filter((cell) => cell !== null).length, RUN_LENGTH);
    this.typed[at].rows = Math.max(this.typed[at].rows, RUN_LENGTH);
  }

  #renameDataSet(at, name) {
    this.steps.push(`[${at}] rename to ${name}`);
    const id = this.table.dataSets[at];
    return this.table.do('update-dataset-properties', { id, params: { name } });
  }

  #setConstant(value) {
    this.steps.push(`k = ${value}`);
    this.constants.k = value;
    return this.table.do('change-user-constant', { constantId: this.constantId, name: 'k', value });
  }

  async #add(name, formula) {
    this.steps.push(`${name} = ${formulaText(formula)}`);
    this.formulas.set((await this.table.add(name, formula)).id, formula);
  }

  #change(group, formula) {
    this.steps.push(`${group.name} becomes ${formulaText(formula)}`);
    this.formulas.set(group.id, formula);
    return this.table.change(group, formula);
  }

  // What reads the group goes with it.
  async #remove(group) {
    this.steps.push(`remove ${group.name}`);
    await this.table.do('remove-column-group', { groupId: group.id });
    for (const { id, name } of this.#groups().filter((each) => !this.table.column(each))) {
      this.formulas.delete(id);
      delete this.table.groups[name];
    }
  }

  async #check() {
    this.steps.push('export');
    const dataSets = await this.table.settled();
    const plain = new PlainTable(dataSets, this.formulas, this.constants);
    assert.equal(dataSets.length, this.typed.length);
    for (const [at, dataSet] of dataSets.entries()) {
      const rows = Math.max(this.typed[at].rows, ...dataSet.columns.map((c) => c.cells.length));
      for (const { id, name } of this.#groups()) {
        const column = dataSet.columns.find(({ groupId }) => groupId === id);
        const typed = this.typed[at].columns[name];
        const expected = typed ? typed.cells : plain.cells(id, dataSet, rows);
        if (expected) assertClose(column.cells, expected, `[${at}] ${name}`);
        if (!typed) continue;
        assert.deepEqual(new Set(column.struck), typed.struck, `[${at}] marks of ${name}`);
        assert.equal(column.isText, typed.isText, `[${at}] type of ${name}`);
        assert.equal(column.cells.length, typed.cells.length, `[${at}] length of ${name}`);
      }
    }
  }

  // A client gives each formula of an opened file again. Half a circle might add rows meanwhile.
  async #reopen() {
    for (let circle; (circle = this.#groups().find(({ id }) => isCircular(id, this.formulas))); )
      await this.#remove(circle);
    this.steps.push('save, close and reopen');
    const saved = await this.table.settled();
    const text = await this.table.export();
    const { properties } = this.table;
    await this.table.do('experiment-closing');
    this.table = await this.application.openTable(text);
    assert.deepEqual(await this.table.settled(), saved);
    for (const [id, formula] of this.formulas) await this.table.change({ id }, formula);
    for (const [at, { columns }] of (await this.table.settled()).entries()) {
      for (const [i, { id, cells }] of columns.entries())
        assertClose(cells, saved[at].columns[i].cells, `[${at}] column ${id} after reopening`);
      // Documents know no rows but those that have cells.
      this.typed[at].rows = Math.max(...columns.map(({ cells }) => cells.length));
    }
    for (const { id } of this.#groups())
      assert.deepEqual(this.table.properties[id], properties[id]);
  }

  async #compareWithFreshColumns() {
    const pairs = [];
    for (const group of this.#groups((isCalculated) => isCalculated))
      if (!isCircular(group.id, this.formulas))
        pairs.push([
          group,
          await this.table.add(`Fresh ${group.name}`, this.formulas.get(group.id)),
        ]);
    for (const [at, { columns }] of (await this.table.settled()).entries()) {
      const cells = ({ id }) => columns.find(({ groupId }) => groupId === id).cells;
      for (const [old, fresh] of pairs)
        assertClose(cells(old), cells(fresh), `[${at}] ${fresh.name}`);
    }
  }
}

async function main() {
  const application = await Application.start({ hasThermometer: true });
  process.on('disconnect', () => application.close());
  process.on('message', async (seed) => {
    const user = new User(application, seed);
    const failure = await user.run().then(
      () => null,
      (error) => [`seed ${seed}`, ...user.steps, error.stack].join('\n'),
    );
    await user.table?.call('experiment-closing');
    process.send(failure);
  });
  process.send(null);
}

main();
