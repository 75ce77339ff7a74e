/** The ids of own texts that the server has not confirmed yet; the outbox names them. */
let unconfirmed: ReadonlySet<string> = new Set();

export function nameUnconfirmed(ids: readonly string[]): void {
  unconfirmed = new Set(ids);
}

export function isUnconfirmed(id: string): boolean {
  return unconfirmed.has(id);
}
