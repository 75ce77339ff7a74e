/**
 * The value that a record itself holds under a key. Keys such as nicks and emoji come from
 * other people, and `record['constructor']` would answer with what every object inherits.
 */
export function ownValue<T>(record: Readonly<Record<string, T>> | undefined, key: string) {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}
