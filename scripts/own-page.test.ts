import { expect, it } from 'vitest';
import { isOwnPage } from './own-page.mjs';

it.each([
  ['http://localhost:5173', 'localhost:5173', true],
  ['http://127.0.0.1:5174', '127.0.0.1:5174', true],
  [undefined, 'localhost:5173', true],
  ['https://evil.test', 'localhost:5173', false],
  ['http://localhost:8000', 'localhost:5173', false],
  ['null', 'localhost:5173', false],
  // Its name leads to this machine.
  ['http://evil.test:5173', 'evil.test:5173', false],
])('knows whether %s at %s is its own page: %s', (origin, host, isOwn) => {
  expect(isOwnPage({ origin, host })).toBe(isOwn);
});
