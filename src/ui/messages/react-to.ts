import type { BareJid } from '../../common/jid';
import { showError } from '../../kit/toast';
import { toggleReaction } from '../../messaging/sending/reactions';

/** Gives or takes back a reaction; only a failure needs words. */
export function reactTo(chat: BareJid, messageId: string, emoji: string): void {
  try {
    toggleReaction(chat, messageId, emoji);
  } catch (error) {
    showError(error);
  }
}
