/** The first units of a text, without half an emoji at the cut. */
export function cutText(text: string, maxUnits: number): string {
  return text.length <= maxUnits ? text : text.slice(0, maxUnits).replace(/[\uD800-\uDBFF]$/, '');
}

/** Blanks, also those that count as letters and would push the end of a name out of sight. */
const BLANKS = /[\s\u115f\u1160\u2800\u3164\uffa0]+/g;

/**
 * What nobody sees, such as the marks that turn the direction of reading: with one, the end of a
 * program's name reads "exe.jpg". What joins the parts of an emoji stays behind them.
 */
const UNSEEN =
  /([\p{Extended_Pictographic}\p{Emoji_Modifier}\p{Regional_Indicator}\d#*][\u200d\ufe0f\u{e0020}-\u{e007f}]+)|\p{Default_Ignorable_Code_Point}+/gu;

/** More marks on one letter than any language has. */
const TOWERS = /(\p{M}{4})\p{M}+/gu;

/** What others wrote, where it stands beside more: it can't pass for a line of somebody else, nor turn one. */
export function oneLine(text: string): string {
  return withoutTowers(text).replace(BLANKS, ' ').replace(UNSEEN, '$1').trim();
}

/**
 * What somebody has called a group. The application speaks of it in quotation marks, and whatever stood
 * behind them would be said by the application itself.
 */
export function givenName(text: string): string {
  return oneLine(text).replace(/[«»]/g, '"');
}

/** The text without what would reach out of its line, and cross out the words of others. */
export function withoutTowers(text: string): string {
  return text.replace(TOWERS, '$1');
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
