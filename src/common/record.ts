/**
 * The value that a record itself holds under a key. Keys such as nicks and emoji come from
 * other people, and `record['constructor']` would answer with what every object inherits.
 */
export function ownValue<T>(record: Readonly<Record<string, T>> | undefined, key: string) {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}

/** A copy with the fields, or the record itself when it holds these very values already. */
export function withFields<T extends object>(record: T, fields: Partial<T>): T {
  const keys = Object.keys(fields) as (keyof T)[];
  return keys.every((key) => Object.is(record[key], fields[key]))
    ? record
    : { ...record, ...fields };
}

/** Whether both records hold the same values under the same keys. */
export function hasSameFields<T extends object>(a: T, b: T): boolean {
  return Object.keys(a).length === Object.keys(b).length && withFields(a, b) === a;
}

/** A copy without the key, or the record itself when it has no such key. */
export function withoutKey<T>(record: Readonly<Record<string, T>>, key: string) {
  if (!Object.hasOwn(record, key)) return record;
  const { [key]: _dropped, ...rest } = record;
  return rest;
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/**
 * What two have made of one value at the same time, each without knowing of the other. `mine` counts
 * where `theirs` is still as `before`; in records that goes for each entry.
 */
export function mergeChanges(before: unknown, mine: unknown, theirs: unknown): unknown {
  if (isSame(before, mine)) return theirs;
  if (isSame(before, theirs)) return mine;
  if (!isRecord(mine) || !isRecord(theirs)) return theirs;
  const old = isRecord(before) ? before : {};
  const keys = new Set([...Object.keys(theirs), ...Object.keys(mine)]);
  const entries = [...keys].map(
    (key) =>
      [key, mergeChanges(ownValue(old, key), ownValue(mine, key), ownValue(theirs, key))] as const,
  );
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
}

function isSame(a: unknown, b: unknown): boolean {
  return Object.is(a, b) || JSON.stringify(a) === JSON.stringify(b);
}
