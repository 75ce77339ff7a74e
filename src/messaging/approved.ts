import { bareJid } from '../common/jid';
import { createQueues } from '../common/queues';
import { appLog } from '../platform/log';
import { perAccount } from '../session/per-account';
import { useSession } from '../session/store';
import { readPastAgain } from './chat-pages';
import { onLocalHistoryReady } from './history';
import { tellRead } from './read-here';
import { isForApproval } from './unopened';
import { isViewed } from './unread';

/** Whether a device was approved whose messages have not all been fetched again. */
const approval = perAccount(() => ({ isOpen: false }));
const opening = createQueues();

/** The user has approved a device: opens what waited for that, in every chat. */
export function openApproved(): void {
  approval().isOpen = true;
  onLocalHistoryReady(() => void opening.run('chats', openChats));
}

/** Online step: goes on where the last line broke. */
export function goOnOpening(): void {
  if (approval().isOpen) openApproved();
}

async function openChats(): Promise<void> {
  const state = approval();
  const { messages } = useSession.getState();
  const waiting = Object.values(messages).flatMap(
    (list) => list.find(({ lock }) => isForApproval(lock)) ?? [],
  );
  try {
    for (const { mine, from, to, ts } of waiting) {
      const peer = bareJid(mine ? to : from);
      await readPastAgain(peer, ts);
      if (isViewed(peer)) tellRead(peer);
    }
    state.isOpen = false;
  } catch (error) {
    appLog.info('msg', 'approved messages wait for the next connection', error);
  }
}
