import { accountRecord } from '../chats/account-record';
import { serverNow } from '../chats/server-clock';
import { bareJid } from '../common/jid';
import { appLog } from '../platform/log';
import type { Login, Surroundings } from './login';
import type { Repairs } from './repairs';
import { peopleWithSessions } from './restored-keys';
import type { StartUp } from './start-up';

export type OlderKeys = ReturnType<typeof createOlderKeys>;

/**
 * Notices that this device's keys are older than what it has written last, as when its disk has come
 * back from a backup. The old sessions would go on with keys that others have used up.
 */
export function createOlderKeys(
  login: Login,
  { keys }: Pick<Surroundings, 'keys'>,
  { startUp, repairs }: { startUp: StartUp; repairs: Repairs },
) {
  const { account } = login;
  /** Until then nothing more is to be learned from this device's own messages. */
  const begunAt = accountRecord(account, 'orvanta.omemo.begunAnew.v1:', readTime);

  /** People go on with the old sessions until they hear of new ones. */
  async function renewSessions(people: readonly string[]): Promise<void> {
    begunAt.write(serverNow());
    await startUp.start();
    const renewals = people.map((jid) => repairs.repairPeer(bareJid(jid)));
    for (const renewal of await Promise.allSettled(renewals)) {
      if (renewal.status === 'rejected') appLog.warn('omemo', 'not renewed', renewal.reason);
    }
  }

  async function beginAnew(): Promise<void> {
    appLog.warn('omemo', 'keys are older than the last messages from here');
    let people: string[] = [];
    await startUp.restartWith(async () => {
      const snapshot = await keys.exportIdentitySnapshot(account);
      if (!snapshot) return;
      people = peopleWithSessions(snapshot);
      await keys.restoreIdentitySnapshot(account, snapshot);
    });
    await renewSessions(people);
  }

  return {
    renewSessions,

    /** An archive has a message of this very device for which there is no key. */
    noteUnknown(sentAt: number): void {
      if (sentAt <= begunAt.read()) return;
      begunAt.write(serverNow());
      beginAnew().catch((error) => appLog.warn('omemo', 'sessions not begun anew', error));
    },
  };
}

function readTime(stored: unknown): number {
  return typeof stored === 'number' ? stored : 0;
}
