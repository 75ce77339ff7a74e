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
