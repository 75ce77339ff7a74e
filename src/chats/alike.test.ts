/*
 * Checks that looksLike matches names that differ only in look-alike, blank or composed letters,
 * and still tells them from an unrelated name.
 */
import { expect, it } from 'vitest';
import { looksLike } from './alike';

it.each([
  ['a Latin letter', 'Пaпа'],
  ['a blank that counts as a letter', 'Папа\u3164'],
  ['a letter in two parts', 'Николаи\u0306', 'Николай'],
  ['a small mark less', 'Николаи', 'Николай'],
])('tells of a name with %s that it looks like another', (_case, name, other = 'Папа') => {
  expect([looksLike(name, other), looksLike(name, 'Вася')]).toEqual([true, false]);
});
