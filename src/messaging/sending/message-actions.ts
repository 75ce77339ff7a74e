import { idInArchive } from '../../chats/message-ids';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { isTooLongToSend } from '../../omemo/message-encryption';
import { Failure, type FailureCode } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { requireXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { flushLocalHistoryNow } from '../archive/history';
import { checkPresence } from '../rooms/readers';
import { textOutbox } from './outbox';
import { sendChange } from './send-change';
import { checkCharacters } from './transmit';

/** How servers before 2024 are asked, Debian 12's among them. */
const OLDER_MODERATE_NS = 'urn:xmpp:message-moderate:0';
const OLDER_RETRACT_NS = 'urn:xmpp:message-retract:0';

/** By what a room's server says when it doesn't remove a message. */
const MODERATION_FAILURES: Partial<Record<string, FailureCode>> = {
  forbidden: 'moderation_forbidden',
  'not-allowed': 'moderation_forbidden',
  'not-authorized': 'moderation_forbidden',
  'feature-not-implemented': 'moderation_unknown',
  'service-unavailable': 'moderation_unknown',
};

/**
 * Gives an own message another text, also for everybody who may have it. Fails with a text for the
 * user when that can't be done at all.
 */
export async function correctMessage(
  peer: BareJid,
  messageId: string,
  text: string,
): Promise<void> {
  const body = text.trim();
  if (!body) throw new Failure('text_empty');
  checkCharacters(body);
  if (isTooLongToSend(JSON.stringify(body))) throw new Failure('edit_too_long');
  await textOutbox().hold(messageId, async (hasLeft) => {
    textOutbox().reword(messageId, body);
    if (hasLeft && !hasNeverLeft(peer, messageId)) {
      sendChange(peer, { v: 1, kind: 'edit', targetId: messageId, body });
      return;
    }
    useSession.getState().rewordMessage(peer, messageId, body);
    // Once it has left, only the disk knows the new words here, and a crash may come right after that.
    await flushLocalHistoryNow();
  });
}

/** It was given up and waits in no queue: nobody has it until the user sends it again. */
function hasNeverLeft(peer: BareJid, messageId: string): boolean {
  const { receipt, encrypted } = useSession.getState().findMessage(peer, messageId) ?? {};
  return receipt === 'failed' && !encrypted;
}

/**
 * Deletes an own message, also for everybody who may have it. The own copy goes once the server has
 * the request.
 */
export function retractMessage(peer: BareJid, messageId: string): Promise<void> {
  return textOutbox().hold(messageId, async (hasLeft) => {
    if (hasLeft) sendChange(peer, { v: 1, kind: 'retract', targetId: messageId });
    else useSession.getState().deleteMessageLocal(peer, messageId);
  });
}

/**
 * Asks a room to remove anyone's message. An own one that only waits here is just taken back, and one
 * that others have is deleted on their devices too, whatever the room says.
 */
export async function moderateMessage(
  room: BareJid,
  messageId: string,
  reason?: string,
): Promise<void> {
  const guard = sessionGuard();
  const { findMessage, deleteMessageLocal } = useSession.getState();
  const isMine = findMessage(room, messageId)?.mine;
  if (!isMine) {
    await sendModeration(room, messageId, reason);
    if (guard.sameAccount()) deleteMessageLocal(room, messageId);
    return;
  }
  if (!textOutbox().isOnlyHere(messageId)) {
    sendModeration(room, messageId, reason).catch((error) => {
      appLog.info('msg', 'not removed by the room', { room, error });
    });
  }
  await retractMessage(room, messageId);
}

async function sendModeration(room: BareJid, messageId: string, reason?: string): Promise<void> {
  const client = requireXmpp();
  checkPresence(room);
  const message = useSession.getState().findMessage(room, messageId);
  const id = roomStanzaId(room, messageId) ?? (message?.fromArchive ? message.id : undefined);
  if (!id) {
    throw new Failure(
      textOutbox().find(messageId) ? 'message_still_leaving' : 'message_unknown_to_room',
    );
  }
  const words = reason ? xml('reason', null, reason) : null;
  const ask = (moderation: XmlElement) =>
    client.iqCaller.request(
      xml('iq', { type: 'set', to: room, id: newStanzaId('mod') }, moderation),
    );
  const retract = xml('retract', { xmlns: NS.RETRACT });
  try {
    await ask(xml('moderate', { xmlns: NS.MODERATE, id }, retract, words)).catch((error) => {
      if (!isUnknownTo(error)) throw error;
      const olderRetract = xml('retract', { xmlns: OLDER_RETRACT_NS });
      const olderForm = xml('moderate', { xmlns: OLDER_MODERATE_NS }, olderRetract, words);
      return ask(xml('apply-to', { xmlns: NS.FASTEN, id }, olderForm));
    });
  } catch (error) {
    if (!(error instanceof StanzaRefusal)) throw error;
    throw new Failure(MODERATION_FAILURES[error.condition] ?? 'moderation_refused');
  }
  appLog.info('msg', 'moderation sent', { room, messageId });
}

/** Whether the server has no idea of what it was asked for. */
function isUnknownTo(error: unknown): boolean {
  return (
    error instanceof StanzaRefusal && MODERATION_FAILURES[error.condition] === 'moderation_unknown'
  );
}

export function deleteMessageForMe(peer: BareJid, messageId: string): void {
  useSession.getState().deleteMessageLocal(peer, messageId);
  appLog.info('msg', 'delete local only', { peer, messageId });
}

/** The id under which the room itself keeps a message; only that one means the same to everybody. */
function roomStanzaId(room: BareJid, messageId: string): string | undefined {
  const message = useSession.getState().findMessage(room, messageId);
  return message && idInArchive(message, room);
}
