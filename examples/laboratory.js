'use strict';

// The least that an application needs around the module: requests as promises, and the columns and
// graphs of the open experiments, kept up to date from the module's notifications.

const native = require('..');

class Laboratory {
  constructor() {
    this.columns = new Map(); // by column id: name, unit, group, values
    this.graphs = new Map(); // by graph id, as the module describes them
    this.lastId = 0;
    this.requests = new Map();
    native.startup((text) => this.receive(JSON.parse(text)));
  }

  // Resolves to the method's result, or rejects with the module's own words.
  call(method, params = {}) {
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      this.requests.set(id, { resolve, reject });
      native.postMessage(JSON.stringify({ jsonrpc: '2.0', id, method, params }));
    });
  }

  receive({ id, result, error, method, params }) {
    if (method) {
      this.hear(method, params);
      return;
    }
    const { resolve, reject } = this.requests.get(id);
    this.requests.delete(id);
    if (error) reject(new Error(`${error.message} (${error.code})`));
    else resolve(result);
  }

  hear(method, params) {
    if (method === 'dw:data-column-added') {
      const { id, name, units, groupId, experimentId } = params;
      this.columns.set(id, { id, name, unit: units, groupId, experimentId, values: [] });
    } else if (method === 'dw:data-column-removed') {
      this.columns.delete(params.id);
    } else if (method === 'dw:data-graph-updated') {
      this.graphs.set(params.graphId, params);
    } else if (method === 'dw:data-column-values-updated') {
      for (const { columnId, rows, values } of params) {
        const column = this.columns.get(columnId);
        if (column) rows.forEach((row, i) => { column.values[row] = values[i]; });
      }
    }
  }

  // The columns of an experiment, in the order in which they were made.
  columnsOf(experimentId) {
    return [...this.columns.values()].filter((column) => column.experimentId === experimentId);
  }

  graphsOf(experimentId) {
    return [...this.graphs.values()].filter((graph) => graph.experimentId === experimentId);
  }

  // Resolves when `happened` is true. Values arrive a moment after the request that caused them.
  async until(happened) {
    while (!happened()) await new Promise((resolve) => setTimeout(resolve, 10));
  }

  close() {
    return new Promise((resolve) => native.shutdown(resolve));
  }
}

// Numbers travel to the analysis methods as the bytes of their doubles.
function asBytes(numbers) {
  return { __array_buffer__: [...new Uint8Array(new Float64Array(numbers).buffer)] };
}

module.exports = { Laboratory, asBytes };
