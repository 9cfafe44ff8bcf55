'use strict';

// Plots for people who read a terminal, drawn with the 2 × 4 dots of Braille's letters.

const kWidth = 78;
const kMargin = 7; // for the numbers on the left
const kDotBits = [[0x01, 0x08], [0x02, 0x10], [0x04, 0x20], [0x40, 0x80]];
const kStyles = { bold: 1, faint: 2, green: 32, yellow: 33, cyan: 36 };

const isTerminal = process.stdout.isTTY && process.env.TERM !== 'dumb';

function styled(style, text) {
  return isTerminal && !process.env.NO_COLOR ? `\x1b[${kStyles[style]}m${text}\x1b[0m` : text;
}

function heading(text) {
  const line = '─'.repeat(kWidth - 4 - text.length);
  console.log(`\n── ${styled('bold', text)} ${line}\n`);
}

const scale = (value, first, last, dots) => ((value - first) / (last - first)) * (dots - 1);
const braille = (bits) => String.fromCharCode(0x2800 + bits);
const letter = ({ bits, style }) => (bits ? styled(style, braille(bits)) : ' ');

// Rows of letters. Each curve is {xs, ys, style, joined}.
function drawCurves(curves, [left, right], [bottom, top], columns, rows) {
  const cells = Array.from({ length: rows }, () => Array.from({ length: columns }, () => ({})));
  const dot = (x, y, style) => {
    const cell = cells[y >> 2]?.[x >> 1];
    if (cell) Object.assign(cell, { bits: cell.bits | kDotBits[y & 3][x & 1], style });
  };
  for (const { xs, ys, style, joined } of curves) {
    const points = xs.map((x, i) => [x, ys[i]]).filter((point) => point.every(Number.isFinite))
      .map(([x, y]) => [scale(x, left, right, 2 * columns), scale(y, top, bottom, 4 * rows)]);
    points.forEach(([x, y], i) => {
      const [fromX, fromY] = joined && i > 0 ? points[i - 1] : [x, y];
      const steps = Math.ceil(Math.max(Math.abs(x - fromX), Math.abs(y - fromY), 1));
      for (let step = 1; step <= steps; ++step) {
        const between = (from, to) => Math.round(from + ((to - from) * step) / steps);
        dot(between(fromX, x), between(fromY, y), style);
      }
    });
  }
  return cells.map((row) => row.map(letter).join(''));
}

// The lines of a plot over time, all equally long. `share` is its part of the width.
function plot({ title, curves, seconds, range, share = 1, rows = 9 }) {
  const columns = Math.floor(kWidth * share) - kMargin;
  const labels = { 0: range[1], [(rows - 1) / 2]: (range[0] + range[1]) / 2, [rows - 1]: range[0] };
  const axis = (row) => (row in labels ? `${labels[row].toFixed(1)} ┤` : '│').padStart(kMargin);
  return [
    ' '.repeat(kMargin) + styled(curves.at(-1).style, title.padEnd(columns)),
    ...drawCurves(curves, [0, seconds], range, columns, rows)
      .map((line, row) => styled('faint', axis(row)) + line),
    styled('faint', '└'.padStart(kMargin) + '─'.repeat(columns)),
    styled('faint', '0'.padStart(kMargin + 1) + `${seconds} s`.padStart(columns - 1)),
  ];
}

const sideBySide = (left, right) => left.map((line, i) => line + right[i]);

function print(lines) {
  console.log(lines.map((line) => line.trimEnd()).join('\n'));
}

// Shows the lines of `draw` again and again until `done` resolves. Where they can't be overwritten
// (in a file, a pipe or too small a window) it shows only the last ones.
async function animate(draw, done) {
  let shown = 0;
  const show = () => {
    const lines = draw();
    if (shown) process.stdout.write(`\x1b[${shown}F`);
    print(shown ? lines.map((line) => `${line}\x1b[K`) : lines);
    shown = lines.length;
  };
  const { columns, rows } = process.stdout;
  const fits = isTerminal && columns > kWidth && rows > draw().length;
  const timer = fits ? setInterval(show, 50) : undefined;
  await done.finally(() => clearInterval(timer));
  show();
}

module.exports = { animate, heading, plot, print, sideBySide, styled };
