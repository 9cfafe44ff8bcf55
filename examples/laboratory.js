'use strict';

// The client's side of the module: requests as promises, notifications as events, and a copy of
// each open experiment that the notifications keep up to date.

const { EventEmitter } = require('events');
const native = require('..');
const { Experiment } = require('./experiment');

// Emits each notification under its name, and each one as "notification" too.
class Laboratory extends EventEmitter {
  #lastId = 0;
  #requests = new Map();
  #experiments = new Map();

  // Starts the module. There is one for the process.
  static async start({ shortName = 'KB', sensorMap = {} } = {}) {
    const lab = new Laboratory();
    native.startup((text) => {
      try {
        lab.#receive(JSON.parse(text));
      } catch (error) {
        // The module only logs what leaves its callback. Thrown from outside, it ends the process.
        setImmediate(() => { throw error; });
      }
    });
    if (!process.env.NATIVE_MODULES_LOG_LEVEL) {
      lab.send('logging-set-config', { level: 1 }); // errors only
    }
    await lab.call('init', {
      appInfo: { shortName, version: '7.0.0', platform: 'Linux' },
      featureFlags: { feature: [{ name: 'ff-example', description: '', enabled: false }] },
      sensorMap,
    });
    return lab;
  }

  async close() {
    await this.call('uninit');
    await new Promise((resolve) => native.shutdown(resolve));
  }

  // Sends a request without waiting for an answer, and returns its id.
  send(method, params = {}) {
    const id = ++this.#lastId;
    native.postMessage(JSON.stringify({ jsonrpc: '2.0', id, method, params }));
    return id;
  }

  // Resolves to the method's result, or rejects with the module's message and code.
  call(method, params) {
    return new Promise((resolve, reject) => {
      this.#requests.set(this.send(method, params), { resolve, reject });
    });
  }

  // Resolves to the parameters of the next such notification. Many come before the answer to the
  // request that causes them, so ask first and send the request then.
  next(method) {
    return new Promise((resolve) => this.once(method, resolve));
  }

  // Resolves to the first truthy result of `look`, which is asked after every notification.
  async until(look) {
    for (;;) {
      const found = look();
      if (found) return found;
      await this.next('notification');
    }
  }

  // A new experiment. "ManualEntry" is one without sensors.
  async create(sessionType = 'DataCollection') {
    const { experimentId } = await this.call('create-experiment');
    const experiment = this.#experiment(experimentId);
    await experiment.call('sw:ignore-added-sensors', { ignoreSensors: false });
    await experiment.call('experiment-starting', { sessionType });
    return experiment;
  }

  // An experiment from the text of a file.
  async open(path, format, content) {
    const { experimentId } = await this.call('import', { path, format, content, subset: null });
    const experiment = this.#experiment(experimentId);
    await experiment.call('sw:ignore-added-sensors', { ignoreSensors: false });
    await experiment.call('experiment-restoring');
    await experiment.formulasParsed();
    return experiment;
  }

  async closeExperiment(experiment) {
    await experiment.call('experiment-closing');
    this.#experiments.delete(experiment.id);
  }

  // What an older experiment was told of a sensor that `newer` has now.
  lentSensor(newer, id) {
    const others = [...this.#experiments.values()].filter((experiment) => experiment !== newer);
    return others.findLast(({ sensors }) => sensors.has(id))?.sensors.get(id);
  }

  // Made at its first mention: an import tells its columns before it answers with the id.
  #experiment(id) {
    if (!this.#experiments.has(id)) this.#experiments.set(id, new Experiment(this, id));
    return this.#experiments.get(id);
  }

  #receive({ id, result, error, method, params }) {
    if (method) {
      this.#hear(method, params);
      return;
    }
    const request = this.#requests.get(id);
    this.#requests.delete(id);
    if (error) request?.reject(Object.assign(new Error(error.message), { code: error.code }));
    else request?.resolve(result);
  }

  #hear(method, params) {
    // Rows and values come as arrays, whose every element names its experiment.
    for (const subject of [params].flat()) {
      if (subject?.experimentId) this.#experiment(subject.experimentId).hear(method, subject);
    }
    this.emit(method, params);
    this.emit('notification', method, params);
  }
}

// Numbers travel to the analysis and calibration methods as the bytes of their doubles. An empty
// cell is null, which would become 0; as NaN it is left out of a fit.
function asBytes(numbers) {
  const doubles = Float64Array.from(numbers, (number) => number ?? NaN);
  return { __array_buffer__: [...new Uint8Array(doubles.buffer)] };
}

module.exports = { Laboratory, asBytes };
