import { getBridge } from '../../bridge/bridge';
import { currentAccount } from '../../chats/account';
import type { RecoveryReplacement } from '../../chats/recovery-content';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { OMEMO_UI_HINT } from '../../omemo/recognise';
import { loadChatHistory } from '../archive/history';
import { askNext, isRecoverable } from './ask';
import { getMessageRecoveryState, keptRequest } from './requests';

/** Whether a message was asked for, and has not come yet. */
export async function isAwaited(peer: BareJid, messageId: string): Promise<boolean> {
  await loadChatHistory(peer);
  const message = useSession.getState().findMessage(peer, messageId);
  if (message) return isRecoverable(message) && getMessageRecoveryState(message) === 'waiting';
  return !getBridge().historyPut && keptRequest(peer, messageId) !== undefined;
}

/** Whether a message that was sent again may take the place of the one that did not open. */
export async function acceptRecoveryReplacement(
  person: BareJid,
  { messageId, reply }: RecoveryReplacement,
): Promise<boolean> {
  const { findMessage, addMessage } = useSession.getState();
  const { jid: me } = currentAccount();
  if (reply && ![person, me].includes(bareJid(reply.from))) return false;
  if (!(await isAwaited(person, messageId))) return false;
  if (!findMessage(person, messageId)) {
    // Else it would stand at the end, as if it had just been written.
    const placeholder: ChatMessage = {
      id: messageId,
      from: person,
      to: me,
      body: OMEMO_UI_HINT,
      ts: keptRequest(person, messageId)?.requestedAt ?? 0,
      mine: false,
      omemoError: true,
      fromArchive: true,
    };
    addMessage(placeholder);
  }
  askNext(person, messageId);
  return true;
}
