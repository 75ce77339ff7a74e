// For tests only: the runner carries every line of the page to its own console, which costs more than
// many a test. Those of a failed test are shown.
import { beforeEach, onTestFailed } from 'vitest';

type Method = 'debug' | 'info' | 'log' | 'warn';
const METHODS: readonly Method[] = ['debug', 'info', 'log', 'warn'];
const real = { ...console };
let lines: [Method, unknown[]][] = [];

for (const method of METHODS) {
  console[method] = (...line: unknown[]) => void lines.push([method, line]);
}

beforeEach(() => {
  lines = [];
  onTestFailed(() => {
    for (const [method, line] of lines) real[method](...line);
  });
});
