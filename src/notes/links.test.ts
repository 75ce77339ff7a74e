import { expect, it } from 'vitest';
import { indexTitles, noteLinkTargets } from './links';

const titles = ['План', 'план', 'Пирог', 'a[[b'];
const notes = titles.map((title, at) => ({ id: String(at), title, body: '', updated: 0 }));

it.each([
  ['[[ ПИРОГ ]], [[пирог]] и [[план]]', ['2', '0']],
  ['[[]] [[Пирог] ] [Пирог]] [[Нет]]', []],
  ['[[a[[b]] [[[[Пирог] [[Пирог]]', ['3', '2']],
  // Somebody's file that was pasted.
  ['[['.repeat(500_000), []],
  ['[[Пирог]]'.repeat(500_000), ['2']],
])('finds what a text links to', { timeout: 5000 }, (body, ids) => {
  const note = { id: 'x', title: 'x', body, updated: 0 };
  expect(noteLinkTargets(note, indexTitles(notes))).toEqual(ids);
});
