import { oneLine } from '../common/text';

/** Latin letters, digits and letters with a mark, and the Russian letters that look like them. */
const LATIN = 'abcehkmoptxy036ёй';
const RUSSIAN = 'авсенкмортхуозбеи';
const MOST_KNOWN = 2000;

/** How names look: each row of a chat asks for those of all others. */
const known = new Map<string, string>();

/** Whether people could take one name for the other. */
export function looksLike(a: string, b: string): boolean {
  const look = lookOf(a);
  return look !== '' && look === lookOf(b);
}

/** The same for all names that people could take for each other. */
export function lookOf(name: string): string {
  const before = known.get(name);
  if (before !== undefined) return before;
  // One letter can be written as two, and some letters are blank.
  const letters = oneLine(name)
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\d]/gu, '')
    .replace(/./g, (letter) => RUSSIAN[LATIN.indexOf(letter)] ?? letter);
  // Some call their dearest by a heart alone.
  const look = letters || name.replace(/[\s\p{P}\p{Default_Ignorable_Code_Point}]/gu, '');
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(name, look);
  return look;
}
