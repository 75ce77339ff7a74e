import { useSession } from '../../chats/store';
import { pingNow } from '../../session/keep-alive';
import { isGuestMode } from '../guest-mode';
import { checkEncryption, checkGroups, checkServerLink } from './connection';
import { checkMediaDevices, checkNotifications, checkStorage, checkTurnRelay } from './device';
import type { SelfCheckItem } from './report';
import { checkServer } from './server';

/** A line that has died without a word must not pass for a good one. */
const PING_LIMIT_MS = 6_000;

/** Nobody connects for a guest, so no line can be missing. */
const GUEST: SelfCheckItem = {
  name: 'Аккаунт',
  level: 'skip',
  detail: 'вы без аккаунта: связь с сервером проверим после входа',
};

/** What stands between the user and a working chat or call. Never fails. */
export async function runSelfCheck(): Promise<SelfCheckItem[]> {
  if (isGuestMode()) {
    // Nobody writes to a guest, and there are no settings to allow notifications in.
    return [GUEST, await checkMediaDevices(), checkStorage()];
  }
  if (useSession.getState().conn === 'online') await pingNow(PING_LIMIT_MS);
  return [
    ...checkServerLink(),
    ...(await checkServer()),
    checkEncryption(),
    checkGroups(),
    ...(await Promise.all([checkMediaDevices(), checkTurnRelay(), checkNotifications()])),
    checkStorage(),
  ];
}
