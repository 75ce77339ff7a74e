// Figures stand beside the code that they measure, in files named *.figure.ts, and run where its
// tests run.

import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import tests, { BROWSER } from '../vitest.config.ts';

const NODE_FIGURES = ['src/{common,host,worker}/**', 'e2e/**'].map((path) => `${path}/*.figure.ts`);
const include = { node: NODE_FIGURES, browser: ['src/**/*.figure.{ts,tsx}'] };

/** Otherwise the browser keeps all that pages store in its memory, and is faster or slower with it. */
const onDisk = playwright({
  launchOptions: BROWSER,
  persistentContext: process.env.BENCH_PROFILE ?? true,
});

const projects = (tests.test?.projects ?? []).flatMap((project) => {
  if (typeof project !== 'object' || !('test' in project)) return [];
  const { name } = project.test ?? {};
  if (name !== 'node' && name !== 'browser') return [];
  const exclude = name === 'browser' ? NODE_FIGURES : [];
  const { browser } = project.test ?? {};
  const oneByOne = {
    fileParallelism: false,
    sequence: { groupOrder: name === 'browser' ? 1 : 0 },
    ...(browser && { browser: { ...browser, provider: onDisk, fileParallelism: false } }),
  };
  return [
    {
      ...project,
      cacheDir: 'node_modules/.vite/bench',
      test: { ...project.test, ...oneByOne, include: include[name], exclude },
    },
  ];
});

export default defineConfig({
  // One after the other: figures that run side by side measure each other.
  test: { projects, fileParallelism: false, maxWorkers: 1, silent: 'passed-only' },
});
