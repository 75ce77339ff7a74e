/*
 * Checks the two halves of moving through a menu by keyboard: which place takes the focus next,
 * and what a key means there.
 */
import { expect, it } from 'vitest';
import { moveForKey, nextEnabledIndex } from './menu-keys';

// A current place of -1 means that none is chosen yet: down then begins at the first place and up
// at the last. A lone enabled place is found again after a full round.
it.each([
  ['ArrowDown', 0, [true, false, true], 2],
  ['ArrowDown', 2, [true, false, true], 0],
  ['ArrowDown', -1, [false, true], 1],
  ['ArrowUp', 0, [true, true, false], 1],
  ['ArrowUp', -1, [true, true], 1],
  ['ArrowDown', 1, [false, true, false], 1],
  ['Home', 2, [false, true, true], 1],
  ['End', 0, [true, true, false], 1],
  ['ArrowDown', 0, [false, false], -1],
  ['ArrowUp', -1, [], -1],
] as const)('%s from %i among %j goes to %i', (move, current, enabled, next) => {
  expect(nextEnabledIndex(enabled, current, move)).toBe(next);
});

it.each([
  ['Tab', false, false, false, 'close'],
  ['Tab', false, true, true, 'ArrowDown'],
  ['Tab', true, true, true, 'ArrowUp'],
  ['End', false, true, false, 'End'],
  ['ArrowDown', false, true, true, null],
  ['a', false, false, false, null],
] as const)(
  '%s (shift %s, header %s, in a field %s) means %s',
  (key, shift, header, field, move) => {
    expect(moveForKey(key, shift, header, field)).toBe(move);
  },
);
