import { expect, it } from 'vitest';
import {
  EMPTY_VAULT,
  editNote,
  mergeVaults,
  type Note,
  parseVault,
  restoreNote,
  trashNote,
} from './vault';

const note = (id: string, updated: number, body = ''): Note => ({ id, title: id, body, updated });
const vault = (...notes: Note[]) => ({ ...EMPTY_VAULT, notes });
const trashed = (entry: Note, deletedAt: number) => ({ ...entry, deletedAt });

it.each([
  ['the later text', vault(note('a', 1, 'old')), vault(note('a', 2, 'new')), 'new'],
  [
    'the own text of the same time',
    vault(note('a', 1, 'own')),
    vault(note('a', 1, 'other')),
    'own',
  ],
  ['a deletion of the same time', vault(note('a', 5)), deletedAt(5), undefined],
  ['a text written after the deletion', vault(note('a', 5, 'kept')), deletedAt(4), 'kept'],
])('keeps %s', (_case, own, other, body) => {
  const merged = mergeVaults(own, other);
  expect(merged.notes.map((entry) => entry.body)).toEqual(body === undefined ? [] : [body]);
  expect(merged.trash).toHaveLength(body === undefined ? 1 : 0);
});

it('keeps a restored note when the copy comes back that was made while it lay in the trash', () => {
  const thrown = trashNote(vault(note('a', 10)), 'a', 100);
  // By a clock that was set back meanwhile.
  const restored = restoreNote(thrown, 'a', 50);
  expect(mergeVaults(restored, thrown)).toEqual(restored);
});

it('keeps the later change when the clock was ahead before', () => {
  const written = note('a', 100, 'old');
  const before = vault(written);
  const edited = editNote(before, written, { body: 'new' }, 50);
  expect(mergeVaults(before, edited)).toEqual(edited);
  const thrown = trashNote(before, 'a', 50);
  expect(mergeVaults(before, thrown)).toEqual(thrown);
});

it('takes what is usable of a damaged vault', () => {
  const damaged = { notes: [null, { id: '' }, { id: 'a', title: 7, updated: 'x' }], trash: 'none' };
  expect(parseVault(damaged)).toEqual(vault({ id: 'a', title: '', body: '', updated: 0 }));
});

function deletedAt(time: number) {
  return { ...EMPTY_VAULT, trash: [trashed(note('a', 1), time)] };
}
