import { bareJid } from '../common/jid';
import { useSession } from '../session/store';
import type { ChatMessage } from '../session/types';
import { publishDisplayedSync } from './displayed-sync';
import { markChatDisplayed } from './receipts';

/** Tells the sender, or the room, and the account's other devices that a message was read here. */
export function tellDisplayed(peer: string, message: ChatMessage): void {
  const group = message.mucNick !== undefined;
  const archive = bareJid(group ? peer : (useSession.getState().jid ?? ''));
  const archiveId = message.stanzaIds?.find(({ by }) => bareJid(by) === archive)?.id;
  // A room knows its messages by the ids that it gave them, a person by their own.
  markChatDisplayed(peer, [(group && archiveId) || message.id], { group });
  if (archiveId) void publishDisplayedSync(peer, archiveId, { group });
}
