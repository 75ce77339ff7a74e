import { currentAccount } from '../chats/account';
import { useSession } from '../chats/store';
import { appLog } from '../platform/log';
import { runSteps } from '../platform/steps';
import { closeCurrentClient } from './current-client';
import { nextConnection } from './guard';
import { sessionPlan } from './plan';
import { setLocalJid } from './runtime';

/** Saying goodbye in calls may take a moment; a server that is gone must not hold up the next login. */
const GOODBYE_LIMIT_MS = 3_000;

let leaving: Promise<void> | null = null;

/** Resolves when nothing of any other account is left. */
export async function makeRoomFor(jid: string): Promise<void> {
  const { jid: account } = currentAccount();
  await (leaving ?? (account && account !== jid ? leaveAccount() : undefined));
}

/** Drops everything that belongs to the account, and its connection. */
export function leaveAccount(): Promise<void> {
  leaving ??= leave().finally(() => {
    leaving = null;
  });
  return leaving;
}

async function leave(): Promise<void> {
  nextConnection();
  // The line is still there for goodbyes, but nothing that arrives on it counts any more.
  const limit = new Promise((resolve) => setTimeout(resolve, GOODBYE_LIMIT_MS));
  await Promise.race([runSteps(sessionPlan.accountReset), limit]);
  await closeCurrentClient();
  setLocalJid(null);
  useSession.getState().reset();
  appLog.info('app', 'account data dropped');
}
