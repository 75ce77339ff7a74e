/*
 * Checks that a window gets its wanted size or the room there is, and that its minimum shrinks
 * with it.
 */
import { expect, it } from 'vitest';
import { fitWindow } from './window-size';

it.each([
  ['a large screen', [2560, 1400], [1180, 760, 720, 560]],
  ['a laptop that shows everything at 150 %', [1280, 672], [1180, 672, 720, 560]],
  ['a small one', [683, 344], [683, 344, 683, 344]],
])('fits into %s', (_, [width = 0, height = 0], expected) => {
  expect(Object.values(fitWindow({ width, height }))).toEqual(expected);
});
