import { currentAccount } from '../../chats/account';
import { sameBareJid } from '../../chats/chat-names';
import { useSession } from '../../chats/store';
import { showToast } from '../../kit/toast';
import { sendChatMessage } from '../../messaging/sending/send';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { getChatDraft, setChatDraft } from './drafts';
import { type ReplyTarget, useReply } from './reply';

/** Hands a text over to be sent. What isn't taken comes back to whoever wrote it. */
export async function sendText(to: string, body: string, reply: ReplyTarget | null): Promise<void> {
  const account = currentAccount();
  try {
    const replyTo = reply ? { id: reply.id, body: reply.body, from: reply.from } : undefined;
    await sendChatMessage(to, body, { replyTo });
  } catch (error) {
    appLog.error('ui', '[composer] text not queued', error);
    if (!account.isCurrent()) return;
    // The user may have gone on writing.
    setChatDraft(to, [body, getChatDraft(to)].filter(Boolean).join('\n'));
    const isStillOpen = sameBareJid(useSession.getState().activeJid, to);
    if (isStillOpen && !useReply.getState().reply) useReply.setState({ reply });
    showToast(`Не удалось отправить: ${errorText(error)}`);
  }
}
