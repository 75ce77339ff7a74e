/** Latin letters and digits, and the Russian letters that look like them. */
const LATIN = 'abcehkmoptxy036ё';
const RUSSIAN = 'авсенкмортхуозбе';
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
  const letters = name
    .toLowerCase()
    .replace(/[^\p{L}\d]/gu, '')
    .replace(/./g, (letter) => RUSSIAN[LATIN.indexOf(letter)] ?? letter);
  // Some call their dearest by a heart alone.
  const look = letters || name.replace(/[\s\p{P}\p{Default_Ignorable_Code_Point}]/gu, '');
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(name, look);
  return look;
}
