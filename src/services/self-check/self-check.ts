import { checkEncryption, checkGroups, checkServerLink } from './connection';
import { checkMediaDevices, checkNotifications, checkTurnRelay } from './device';
import type { SelfCheckItem } from './report';

/** What stands between the user and a working chat or call. Never fails. */
export async function runSelfCheck(): Promise<SelfCheckItem[]> {
  return [
    ...checkServerLink(),
    checkEncryption(),
    checkGroups(),
    ...(await Promise.all([checkMediaDevices(), checkTurnRelay(), checkNotifications()])),
  ];
}
