import { currentAccount } from '../chats/account';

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

let connection = 0;

export function sessionGuard(): SessionGuard {
  const takenIn = connection;
  return { current: () => takenIn === connection, sameAccount: currentAccount().isCurrent };
}

/** Ends the connection for every guard. Only the connection runtime calls it. */
export function nextConnection(): void {
  connection += 1;
}
