'use strict';

// A host application for tests: starts the module and keeps what it says until somebody asks.

// No test reaches the machine's own devices or bus, only those of a rig.
if (!process.env.QOR_RIG) process.env.QOR_NO_HARDWARE = '1';

const assert = require('node:assert/strict');

const native = require('../..');

class Host {
  constructor() {
    this.received = [];
    this.waiting = [];
    this.lastId = 0;
    native.startup((text) => {
      this.received.push(text);
      this.waiting = this.waiting.filter((look) => !look());
    });
  }

  // Sends a text as it is.
  post(text) {
    native.postMessage(text);
  }

  // The first message that fits, as text; it is taken out. Waits for one if need be.
  next(fits = () => true) {
    return new Promise((resolve) => {
      const look = () => {
        const index = this.received.findIndex((text) => fits(text));
        if (index < 0) return false;
        resolve(this.received.splice(index, 1)[0]);
        return true;
      };
      if (!look()) this.waiting.push(look);
    });
  }

  // The parameters of the next notification of that name that fits.
  async notification(method, fits = () => true) {
    const text = await this.next((message) => {
      const { method: name, params } = JSON.parse(message);
      return name === method && fits(params);
    });
    return JSON.parse(text).params;
  }

  // Calls a method; the answer is {result} or {error: {code, message}}.
  async call(method, params) {
    const id = ++this.lastId;
    this.post(JSON.stringify({ jsonrpc: '2.0', id, method, params }));
    const { result, error } = JSON.parse(await this.next((text) => JSON.parse(text).id === id));
    return error ? { error } : { result };
  }

  // The result of a call that has to succeed.
  async result(method, params) {
    const { result, error } = await this.call(method, params);
    assert.equal(error, undefined, method);
    return result;
  }

  // What an application sends first.
  init(features = [{ name: 'test', description: '', enabled: true }], appInfo = {}) {
    return this.call('init', { sensorMap: {}, appInfo, featureFlags: { feature: features } });
  }

  close() {
    native.shutdown(() => {});
  }
}

// What call() gives for parameters that a method refuses, and for work that fails.
const refused = (method) => ({
  error: { code: -32602, message: `Invalid Parameter(s) [method:'${method}']` },
});
const failed = (message) => ({ error: { code: -32000, message } });

module.exports = { Host, failed, native, refused };
