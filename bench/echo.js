'use strict';

// Round trips of a small "echomsg" through Node: the module, which parses it, runs it on its loop
// and writes the answer, against an addon that only parses it and sends it back.
//
// Prints round trips in a second, then the ratio. Aim: at least half of the bare addon's.

const module_ = require('..');
const bare = require(`../build/${process.env.QOR_BUILD || 'release'}/bench_bare_echo.node`);

const message = '{"jsonrpc":"2.0","id":1,"method":"echomsg","params":{"name":"x","values":[1,2.5]}}';
const count = 50000;

// `together` messages are on their way at any time.
function time(addon, together) {
  return new Promise((resolve) => {
    let sent = 0;
    let received = 0;
    const start = process.hrtime.bigint();
    const send = () => {
      ++sent;
      addon.postMessage(message);
    };
    addon.startup(() => {
      if (sent < count) send();
      if (++received < count) return;
      const seconds = Number(process.hrtime.bigint() - start) / 1e9;
      addon.shutdown(() => {});
      resolve(count / seconds);
    });
    for (let i = 0; i < together; ++i) send();
  });
}

(async () => {
  process.env.NATIVE_MODULES_LOG_LEVEL = '3';
  for (const together of [1, 1000, count]) {
    let best = 0;
    let bestBare = 0;
    for (let round = 0; round < 7; ++round) {
      best = Math.max(best, await time(module_, together));
      bestBare = Math.max(bestBare, await time(bare, together));
    }
    console.log(
      `${String(together).padStart(6)} at a time ${best.toFixed(0).padStart(9)}/s ` +
        `${bestBare.toFixed(0).padStart(9)}/s   ratio ${(best / bestBare).toFixed(2)}`,
    );
  }
})();
