/**
 * Work that waits takes a guard first and asks it after every wait.
 *
 * ```ts
 * const guard = sessionGuard();
 * const devices = await fetchDevices(jid);
 * if (!guard.current()) return;
 * ```
 */
export interface SessionGuard {
  /** Neither the account nor the connection has changed since the guard was taken. */
  current(): boolean;
  /** The account is still the same; the connection may be another one, or none. */
  sameAccount(): boolean;
}

let account = 0;
let connection = 0;

export function sessionGuard(): SessionGuard {
  const takenIn = { account, connection };
  return {
    current: () => takenIn.account === account && takenIn.connection === connection,
    sameAccount: () => takenIn.account === account,
  };
}

/** Counts the accounts this page has served; everything kept per account belongs to one value. */
export function accountEpoch(): number {
  return account;
}

/** Ends the account for every guard. Only the connection manager calls it, as its reset begins. */
export function nextAccount(): void {
  account += 1;
}

/** Ends the connection for every guard. Only the connection runtime calls it. */
export function nextConnection(): void {
  connection += 1;
}
