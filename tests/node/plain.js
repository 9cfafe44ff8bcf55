'use strict';

// A second opinion on the formulas whose rows hang on the lengths of columns and on other data
// sets. It works on what an export holds, one row at a time.

const SMOOTHING_POINTS = 7;
const isCall = Array.isArray;
const isGroup = (formula) => formula.id !== undefined;
const range = (count) => [...Array(count).keys()];
const counts = (value) => !Number.isNaN(value);
const total = (values) => values.reduce((sum, value) => sum + value, 0);

const SUMMARIES = {
  numRows: (values) => values.length,
  mean: (values) => total(values.filter(counts)) / values.filter(counts).length,
  median(values) {
    const sorted = values.filter(counts).sort((a, b) => a - b);
    return (sorted[(sorted.length - 1) >> 1] + sorted[sorted.length >> 1]) / 2;
  },
  max: (values) => (values.some(counts) ? Math.max(...values.filter(counts)) : NaN),
};
const OVER_DATA_SETS = ['analysis', 'dataSets'];

// Each gets the row, the number of rows, and its arguments as functions of the row.
const BY_ROW = {
  '+': (row, _, a, b) => a(row) + b(row),
  '-': (row, _, a, b) => a(row) - b(row),
  '*': (row, _, a, b) => a(row) * b(row),
  '/': (row, _, a, b) => (b(row) === 0 ? NaN : a(row) / b(row)),
  rowNumber: (row) => row + 1,
  sum: (row, _, x) =>
    row === 0
      ? x(0)
      : total(
          range(row + 1)
            .map(x)
            .filter(counts),
        ),
  value(row, rows, offset, x) {
    const other = row + offset(row);
    return other >= 0 && other < rows ? x(other) : NaN;
  },
  delta: (row, rows, x) => (row < rows ? x(row) - range(row).map(x).findLast(counts) : NaN),
  smoothAve(row, rows, x) {
    if (row >= rows) return NaN;
    const width = Math.min(rows - 1 + (rows % 2), SMOOTHING_POINTS);
    const first = Math.min(Math.max(row - (width - 1) / 2, 0), rows - width);
    if (width === 1) return x(row);
    const window = range(width)
      .map((i) => first + i)
      .filter((other) => counts(x(other)));
    const weight = (other) => width - Math.abs(other - row);
    return total(window.map((other) => weight(other) * x(other))) / total(window.map(weight));
  },
};

// The formula and all that stands in it, but not what stands in calls of the functions `closed`.
function parts(formula, closed = []) {
  const isOpen = isCall(formula) && !closed.includes(formula[0]);
  return [formula, ...(isOpen ? formula.slice(1).flatMap((part) => parts(part, closed)) : [])];
}
const outerParts = (formula) => parts(formula, [...Object.keys(SUMMARIES), ...OVER_DATA_SETS]);
const readsDataSets = (part) => OVER_DATA_SETS.includes(part[0]);

// One number, kept in row 0. One that stands only in parentheses fills all rows.
function isSummary(formula) {
  const isNumber = (part) => (isCall(part) ? /^[-+*/]$/.test(part[0]) : !isGroup(part));
  const outer = outerParts(formula).filter((part) => !isNumber(part));
  const isSummaryCall = (part) => SUMMARIES[part[0]];
  return outer.every(isSummaryCall) && [formula, ...[formula].flat()].some(isSummaryCall);
}

function isCircular(groupId, formulas) {
  const inputs = (id) => parts(formulas.get(id) ?? 0).filter(isGroup);
  const reached = new Set(inputs(groupId).map(({ id }) => id));
  for (const each of reached) for (const { id } of inputs(each)) reached.add(id);
  return reached.has(groupId);
}

class PlainTable {
  // `formulas` is a map from the calculated groups' ids.
  constructor(dataSets, formulas, constants) {
    Object.assign(this, { dataSets, formulas, constants });
  }

  // The rows of a calculated group's column, from the exported cells that its formula reads.
  // Undefined for a formula with other functions than those above.
  cells(groupId, dataSet, rows) {
    const formula = this.formulas.get(groupId);
    if (isCircular(groupId, this.formulas)) return [];
    const hasFixedBlock = (call) => readsDataSets(call) && !call.some(isCall);
    const isKnown = (call) => BY_ROW[call[0]] || SUMMARIES[call[0]] || hasFixedBlock(call);
    if (!parts(formula).filter(isCall).every(isKnown)) return undefined;
    const nameOf = (id) => this.dataSets.find((each) => each.id === id).name;
    if (formula[0] === 'dataSets') return this.#overDataSets(formula).map(nameOf);
    const own = parts(formula).filter(readsDataSets);
    const ownRows = Math.max(0, ...own.map((call) => this.#overDataSets(call).length));
    const length = isSummary(formula)
      ? Math.min(Math.max(rows, own.length), 1)
      : Math.max(rows, ownRows);
    const place = { dataSet, ownRows };
    return range(length).map(this.#compile(formula, place, this.#rowsOf(formula, place) ?? 1));
  }

  #read(group, dataSet) {
    const { cells, struck, isText } = dataSet.columns.find(({ groupId }) => groupId === group.id);
    const isOut = (row) => struck.includes(row) && !isSummary(this.formulas.get(group.id) ?? 0);
    return cells.map((cell, row) => (isText || isOut(row) ? NaN : (cell ?? NaN)));
  }

  #overDataSets([name, group, start = 1, end = 1]) {
    return this.dataSets.flatMap((dataSet) => {
      const values = this.#read(group, dataSet);
      return range(end - start + 1).map((i) =>
        name === 'dataSets' ? dataSet.id : (values[start - 1 + i] ?? NaN),
      );
    });
  }

  // As many as the shortest column has that is read row by row. Without one the functions over data
  // sets decide, and then the summarised columns.
  #rowsOf(formula, { dataSet, ownRows }) {
    const shortest = (groups) =>
      groups.length ? Math.min(...groups.map((group) => this.#read(group, dataSet).length)) : null;
    const outer = outerParts(formula);
    return (
      shortest(outer.filter(isGroup)) ??
      (outer.some(readsDataSets) ? ownRows : shortest(parts(formula).filter(isGroup)))
    );
  }

  #compile(formula, place, rows) {
    if (typeof formula === 'number') return () => formula;
    if (typeof formula === 'string') return () => this.constants[formula];
    if (isGroup(formula) || readsDataSets(formula)) {
      const values = isCall(formula)
        ? this.#overDataSets(formula)
        : this.#read(formula, place.dataSet);
      return (row) => values[row] ?? NaN;
    }
    const [name, ...args] = formula;
    if (SUMMARIES[name]) {
      const own = this.#rowsOf(args[0], place) ?? rows;
      const value = SUMMARIES[name](range(own).map(this.#compile(args[0], place, own)));
      return () => value;
    }
    const compiled = args.map((argument) => this.#compile(argument, place, rows));
    return (row) => BY_ROW[name](row, rows, ...compiled);
  }
}

module.exports = { PlainTable, isCircular };
