'use strict';

// What a client knows of one experiment. No method reads a table: it is all told by notifications.
// Ids are the document's own, so another experiment has the same ones.

const { parse } = require('./formula');

// In place, as others may hold the record.
const change = (record, news) => record && Object.assign(record, news);

class Experiment {
  dataSets = new Map(); // these by id, as the module describes them
  groups = new Map();
  columns = new Map(); // with their cells as `values`, in which an empty one is null or missing
  graphs = new Map();
  sensors = new Map();
  settings = null; // of the collection: {mode, params}
  formulaErrors = new Map(); // by text: why a formula that the module asked for couldn't be given

  #lab;
  #parsing = Promise.resolve();

  constructor(lab, id) {
    this.#lab = lab;
    this.id = id;
  }

  call(method, params) {
    return this.#lab.call(method, { experimentId: this.id, ...params });
  }

  // The column of that name in the newest data set that has one. Names belong to groups.
  column(name) {
    const columns = [...this.columns.values()];
    return columns.findLast(({ groupId }) => this.groups.get(groupId)?.name === name);
  }

  // The "calcCustomEq" for what a user has typed. Names become ids, which outlast a renaming.
  formula(typed) {
    const equStr = typed.replace(/"([^"]*)"/g, (_, name) => {
      const column = this.column(name);
      if (!column) throw new SyntaxError(`There is no column "${name}"`);
      return `"${column.groupId}"`;
    });
    return { equStr, parsed: parse(equStr) };
  }

  // Resolves when the module has every tree that it has asked for so far.
  formulasParsed() {
    return this.#parsing;
  }

  hear(method, params) {
    switch (method) {
      case 'dw:data-set-added':
      case 'dw:data-set-updated':
        return this.dataSets.set(params.id, { ...this.dataSets.get(params.id), ...params });
      case 'dw:data-set-removed':
        for (const { id, dataSetId } of this.columns.values())
          if (dataSetId === params.id) this.columns.delete(id);
        return this.dataSets.delete(params.id);
      case 'dw:data-group-added':
      case 'dw:data-group-properties-changed':
        return this.#setGroup(params);
      case 'dw:data-group-removed':
        return this.groups.delete(params.id);
      case 'dw:data-column-added':
        return this.columns.set(params.id, { ...params, values: [] });
      case 'dw:data-column-updated':
        return change(this.columns.get(params.id), params);
      case 'dw:strikethrough-changed':
        return change(this.columns.get(params.columnId), { struckRows: params.struckRows });
      case 'dw:data-column-removed':
        return this.columns.delete(params.id);
      case 'dw:data-column-values-updated':
        return this.#setValues(params);
      case 'dw:data-graph-updated':
        return this.graphs.set(params.graphId, params);
      case 'sensor-added':
        return this.sensors.set(params.uniqueId, params);
      case 'sensor-online':
      case 'sensor-calibration-changed':
        return change(this.sensors.get(params.uniqueId), params);
      case 'sensor-property-change':
      case 'sensor-id-changed':
        return this.#setSensor(params);
      case 'sensor-removed':
        return this.sensors.delete(params.uniqueId);
      case 'dw:session-started':
      case 'settings-changed':
        return (this.settings = { mode: params.mode, params: params.params });
    }
  }

  #setValues({ columnId, rows, values, wholeColumnFlag }) {
    const cells = this.columns.get(columnId)?.values;
    if (!cells) return;
    if (wholeColumnFlag) cells.length = 0;
    rows.forEach((row, i) => (cells[row] = values[i]));
  }

  #setSensor(params) {
    const { uniqueId: id, oldId = id } = params;
    // An older experiment was told the rest of it.
    if (!this.sensors.has(id)) this.sensors.set(id, { ...this.#lab.lentSensor(this, oldId) });
    change(this.sensors.get(id), params);
  }

  #setGroup(group) {
    this.groups.set(group.id, group);
    if (group.calcCustomEqNeedsParsing) {
      this.#parsing = this.#parsing.then(() => this.#sendTree(group.id));
    }
  }

  // A group is told several times while it is made, and again when its tree is refused.
  async #sendTree(groupId) {
    const isWaiting = (group) =>
      group?.calcCustomEqNeedsParsing && !this.formulaErrors.has(group.calcEquationStr);
    if (!isWaiting(this.groups.get(groupId))) return;
    try {
      await this.call('sync'); // by its answer the group is complete
      const group = this.groups.get(groupId);
      if (!isWaiting(group)) return;
      await this.call('update-column-group', {
        groupId,
        properties: {
          calcEquation: group.calcEquation || 'custom',
          calcCoefficients: group.calcCoefficients,
          calcCustomEq: { equStr: group.calcEquationStr, parsed: parse(group.calcEquationStr) },
        },
      });
    } catch (error) {
      this.formulaErrors.set(this.groups.get(groupId)?.calcEquationStr, error);
    }
  }
}

module.exports = { Experiment };
