/** The first units of a text, without half an emoji at the cut. */
export function cutText(text: string, maxUnits: number): string {
  return text.length <= maxUnits ? text : text.slice(0, maxUnits).replace(/[\uD800-\uDBFF]$/, '');
}

/** Marks that turn the direction of reading: with one, the end of a program's name reads "exe.jpg". */
const TURNS = /[\u202a-\u202e\u2066-\u2069]/g;

/** Letters that nobody sees. Those that join emoji stay. */
const UNSEEN = /[\u00ad\u061c\u200b\u200e\u200f\u2060-\u2064\ufeff]/g;

/** Blanks, also those that count as letters and would push the end of a name out of sight. */
const BLANKS = /[\s\u115f\u1160\u2800\u3164\uffa0]+/g;

/** What others wrote, where it stands beside more: it can't pass for a line of somebody else, nor turn one. */
export function oneLine(text: string): string {
  return text.replace(TURNS, '').replace(UNSEEN, '').replace(BLANKS, ' ').trim();
}

const rules = new Intl.PluralRules('ru');

/** The number with its word: "1 файл", "2 файла", "5 файлов". */
export function countOf(count: number, one: string, few: string, many: string): string {
  const rule = rules.select(count);
  return `${count} ${rule === 'one' ? one : rule === 'few' ? few : many}`;
}

const russian = new Intl.Collator('ru');

/** The order of names in every list that people read. */
export function compareNames(a: string, b: string): number {
  return russian.compare(a, b);
}
