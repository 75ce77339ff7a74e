import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { getXmpp } from '../../session/runtime';
import { loadChatHistory } from '../archive/history';
import { createTextOutbox, type TextOutbox, type TextOutboxOptions } from './outbox';
import { forgetFile, showKeptFile } from './own-files';
import { outboxBubble } from './own-message';
import { useSendProgress } from './send-progress';

/** The outbox of the session: it shows in the own messages how far their texts are. */
export function createSessionOutbox(
  sending: Pick<TextOutboxOptions, 'transmit' | 'upload' | 'defer' | 'canWait'>,
): TextOutbox {
  return createTextOutbox({
    ...sending,
    account: () => useSession.getState().jid,
    online: () => useSession.getState().conn === 'online' && getXmpp() !== null,
    subscribe: (listener) => useSession.subscribe(listener),

    async ensureBubble(item) {
      const guard = sessionGuard();
      // The stored message knows more about itself than the queue does.
      await loadChatHistory(item.to);
      if (item.file) await showKeptFile(item.id);
      const { jid, findOwnMessage, addMessage, patchOwnMessage, applyMessageCorrection } =
        useSession.getState();
      if (!jid || !guard.sameAccount()) return;
      const receipt = item.phase === 'failed' ? 'failed' : 'sending';
      const bubble = { ...outboxBubble(jid, item, receipt), sendError: item.error };
      const message = findOwnMessage(item.id);
      if (!message) {
        addMessage(bubble);
        return;
      }
      const { body, mediaUrl, sendError } = bubble;
      // The history is written a moment later than the queue, and a crash may come between them.
      if (item.file) patchOwnMessage(item.id, { body, mediaUrl });
      else if (message.body !== body) applyMessageCorrection(item.to, item.id, body);
      if (!hasArrived(message)) patchOwnMessage(item.id, { receipt, sendError });
    },

    forgetFile: (id) => void forgetFile(id),

    onRetryLater({ id, to, attempts, error = '' }) {
      useSession.getState().patchOwnMessage(id, { receipt: 'sending', sendError: error });
      const text = `Повтор через паузу (попытка ${attempts}): ${error}`;
      useSendProgress.getState().addLog(to, text, 'warn');
    },

    onFailed({ id, to, attempts, error }) {
      const text = error || 'Не отправилось';
      useSession.getState().patchOwnMessage(id, { receipt: 'failed', sendError: text });
      useSendProgress.getState().finishError(to, text);
      appLog.error('msg', 'SEND_FAIL', { id, attempts, err: text });
    },

    onUntaken({ id }) {
      const { findOwnMessage, patchOwnMessage } = useSession.getState();
      const message = findOwnMessage(id);
      if (message && hasArrived(message)) return false;
      patchOwnMessage(id, { receipt: 'sending' });
      return true;
    },
  });
}

/** The peer or an archive has named the message since it was sent. */
function hasArrived({ receipt, stanzaIds }: ChatMessage): boolean {
  return receipt === 'delivered' || receipt === 'displayed' || Boolean(stanzaIds?.length);
}
