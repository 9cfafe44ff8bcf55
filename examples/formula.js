'use strict';

// The module parses no formula: this turns a text such as  2 * pow("12", 2) + offset  into the tree
// that it computes with. A quoted number is the id of a column group.

const kToken = /\s*("[^"]*"|(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?|[\p{L}_$][\p{L}\d_$]*|&&|\|\||\S)/giu;
const kConstants = new Map([['pi', Math.PI], ['π', Math.PI]]);

// From the loosest to the tightest, each from left to right. The module flattens the tree and
// applies this order itself, so only a PARENS node can change it.
const kOperators = [
  { '||': 'OR' },
  { xor: 'XOR' },
  { '&&': 'AND' },
  { '+': 'ADD', '-': 'SUB' },
  { '*': 'MULT', '/': 'DIV' },
  { '^': 'EXP' },
];

// Throws a SyntaxError for a text that is no formula.
function parse(text) {
  const tokens = [...text.matchAll(kToken)].map((match) => match[1]);
  const take = (token) => tokens[0] === token && tokens.shift();
  const refuse = (token = 'the end') => {
    throw new SyntaxError(`Didn't expect ${token} in ${text}`);
  };

  function operation(level = 0) {
    if (level === kOperators.length) return factor();
    let left = operation(level + 1);
    while (Object.hasOwn(kOperators[level], tokens[0])) {
      const type = kOperators[level][tokens.shift()];
      left = { type, left, right: operation(level + 1) };
    }
    return left;
  }

  function factor() {
    if (take('-')) return { type: 'UMINUS', factor: factor() };
    if (take('!')) return { type: 'NOT', factor: factor() };
    if (take('(')) return closed({ type: 'PARENS', expr: operation() });
    const token = tokens.shift() ?? refuse();
    if (/^"\d+"$/.test(token)) return { type: 'STRING', columnGroupId: Number(token.slice(1, -1)) };
    if (/^\.?\d/.test(token)) return { type: 'NUMBER', value: token };
    if (!/^[\p{L}_$]/u.test(token)) refuse(token);
    if (take('(')) return closed({ type: 'FUNCTION', name: token, args: list() });
    if (kConstants.has(token)) return { type: 'CONST', value: kConstants.get(token) };
    return { type: 'VAR', name: token };
  }

  function list() {
    const args = tokens[0] === ')' ? [] : [operation()];
    while (take(',')) args.push(operation());
    return args;
  }

  function closed(node) {
    return take(')') ? node : refuse(tokens[0]);
  }

  const expr = operation();
  return tokens.length === 0 ? { expr } : refuse(tokens[0]);
}

module.exports = { parse };
