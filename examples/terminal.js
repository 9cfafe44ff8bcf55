'use strict';

// Tables and plots for people who read a terminal.

const kWidth = 64;
const kHeight = 14;

function heading(text) {
  console.log(`\n── ${text} ${'─'.repeat(Math.max(0, kWidth - text.length))}`);
}

// The first and the last rows of some columns: [{title, values, digits}].
function table(columns, shown = 4) {
  const rows = columns[0].values.length;
  const line = (cells) => {
    console.log(cells.map((cell, i) => cell.padStart(columns[i].title.length + 2)).join(''));
  };
  const show = (row) => {
    line(columns.map(({ values, digits }) => (values[row] ?? NaN).toFixed(digits)));
  };
  line(columns.map(({ title }) => title));
  for (let row = 0; row < Math.min(shown, rows); ++row) show(row);
  if (rows > 2 * shown) line(columns.map(() => '…'));
  for (let row = Math.max(shown, rows - shown); row < rows; ++row) show(row);
}

// Measured points (o) and a curve through them (·).
function plot(xs, ys, curve) {
  const [left, right] = [Math.min(...xs), Math.max(...xs)];
  const [bottom, top] = [Math.min(...ys), Math.max(...ys)];
  const grid = Array.from({ length: kHeight }, () => Array(kWidth).fill(' '));
  const draw = (x, y, mark) => {
    const column = Math.round(((x - left) / (right - left)) * (kWidth - 1));
    const row = Math.round(((top - y) / (top - bottom)) * (kHeight - 1));
    if (grid[row]) grid[row][column] = mark;
  };
  for (let i = 0; i < kWidth; ++i) {
    const x = left + ((right - left) * i) / (kWidth - 1);
    draw(x, curve(x), '·');
  }
  xs.forEach((x, i) => draw(x, ys[i], 'o'));

  grid.forEach((row, i) => {
    const label = i === 0 ? top : i === kHeight - 1 ? bottom : null;
    console.log(`${(label === null ? '' : label.toFixed(1)).padStart(7)} │${row.join('')}`);
  });
  console.log(`${' '.repeat(8)}└${'─'.repeat(kWidth)}`);
  console.log(`${' '.repeat(9)}${left}${String(right).padStart(kWidth - String(left).length)}`);
}

module.exports = { heading, plot, table };
