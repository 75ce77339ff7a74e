/** The first units of a text, without half an emoji at the cut. */
export function cutText(text: string, maxUnits: number): string {
  return text.length <= maxUnits ? text : text.slice(0, maxUnits).replace(/[\uD800-\uDBFF]$/, '');
}

const russian = new Intl.Collator('ru');

/** The order of names in every list that people read. */
export function compareNames(a: string, b: string): number {
  return russian.compare(a, b);
}
