import type { BareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { type ChatPrefsStore, useChatPrefs } from './chat-prefs';
import type { ChatPrefsEntry } from './types';

/** Unread counts and read marks are kept a second time in the preferences, to survive a restart. */
export function mirrorToPrefs(action: (prefs: ChatPrefsStore) => void): void {
  try {
    action(useChatPrefs.getState());
  } catch (error) {
    // Messages must arrive whatever happens to their mirror.
    appLog.warn('app', 'chat preferences not updated', error);
  }
}

/** What the last run knew about a chat; nothing when the preferences fail. */
export function storedReadState(
  jid: BareJid,
): Pick<ChatPrefsEntry, 'unread' | 'readUpToId' | 'readUpToTs'> {
  const { unread, readUpToId, readUpToTs } = useChatPrefs.getState().get(jid);
  return {
    readUpToId,
    unread: Number.isFinite(unread) ? unread : undefined,
    readUpToTs: Number.isFinite(readUpToTs) ? readUpToTs : undefined,
  };
}
