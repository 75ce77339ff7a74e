import { type BareJid, bareJid } from '../common/jid';
import { flushDelayedWrites } from '../platform/delayed-write';
import { type AccountRecord, accountRecord } from './account-record';

/** Whose chats this page shows, online or not: made at login and dropped at logout. */
export interface Account {
  /** Empty while nobody is logged in. */
  readonly jid: BareJid;
  /** Work that goes on without a connection asks it after every wait. */
  isCurrent(): boolean;
  /** What this device keeps for the account under `key`; see `accountRecord`. */
  record<T>(key: string, parse: (stored: unknown) => T, room?: BareJid): AccountRecord<T>;
}

type Start = ((account: Account) => void) | ((account: Account) => () => void);

const NOBODY = bareJid('');

let current = createAccount(NOBODY);
/** What runs with the account, and how it ends. */
const running = new Map<Start, ReturnType<Start>>();

export function currentAccount(): Account {
  return current;
}

/**
 * State that belongs to one account: made at its first use and gone with the account, so that no
 * reset can forget it.
 */
export function perAccount<State>(create: (account: Account) => State): () => State {
  let made: { account: Account; state: State } | null = null;
  return () => {
    if (made?.account !== current) made = { account: current, state: create(current) };
    return made.state;
  };
}

/** Starts something with every account that logs in, and calls what it returns at its end. */
export function whileLoggedIn(start: Start): void {
  running.set(start, current.jid ? start(current) : undefined);
}

/** Only the session store calls it, when it names somebody else than before. */
export function enterAccount(jid: BareJid | null): void {
  // It belongs to the account that goes, who may be back in a moment.
  flushDelayedWrites();
  current = createAccount(jid ?? NOBODY);
  for (const [start, stop] of running) {
    stop?.();
    running.set(start, jid ? start(current) : undefined);
  }
}

function createAccount(jid: BareJid): Account {
  const account: Account = {
    jid,
    isCurrent: () => account === current,
    record: (key, parse, room) => accountRecord(jid, key, parse, room),
  };
  return account;
}
