/*
 * Checks the title layout by the places of its dots.
 */
import { expect, it } from 'vitest';
import { layoutDotTitle } from './dot-font';

const columns = (text: string, width: number) => [
  ...new Set(layoutDotTitle(text, width, 92).map(({ x }) => x)),
];

it('fits the product word into its box and keeps the smallest cell in a narrow one', () => {
  // Seven letters in 440 get cells of 10 and a total of 419, which leaves 10.5 on each side; a dot
  // sits half a cell further in.
  const wide = columns('ORVANTA', 440);
  expect(Math.min(...wide)).toBeCloseTo(10.5 + 5, 6);
  expect(Math.max(...wide)).toBeCloseTo(440 - 10.5 - 5, 6);
  const narrow = columns('ORVANTA', 200);
  // The smallest cell of 7 makes the word 293.3 wide, so it sticks out equally on both sides.
  expect(Math.min(...narrow)).toBeLessThan(0);
  expect(Math.min(...narrow) + Math.max(...narrow)).toBeCloseTo(200, 6);
});

it('draws an unknown letter as I, a space as a gap and an empty text as nothing', () => {
  expect(layoutDotTitle('7', 100, 50)).toEqual(layoutDotTitle('i', 100, 50));
  expect(layoutDotTitle('t t', 300, 50)).toHaveLength(2 * layoutDotTitle('t', 300, 50).length);
  expect(layoutDotTitle('', 100, 50)).toEqual([]);
});
