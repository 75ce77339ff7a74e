import { findContact, isRoom } from '../../chats/contact-list';
import { idInArchive } from '../../chats/message-ids';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { isTooLongToSend } from '../../omemo/message-encryption';
import { Failure, type FailureCode } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { requireXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { originIdChild } from '../receiving/stanza-readers';
import { checkPresence, checkRecipients, getMucOmemoRecipients } from '../rooms/readers';
import { textOutbox } from './outbox';
import { encodeMessageAction, type MessageAction } from './payloads';
import { noteSentChange } from './sent-changes';
import { checkCharacters, sendAndConfirm } from './transmit';

/** What went wrong before anything was sent. */
interface ActionFailures {
  unavailable: FailureCode;
  notSealed: FailureCode;
}

const EDIT_FAILURES = { unavailable: 'edit_not_sealed_yet', notSealed: 'edit_not_sealed' } as const;
const DELETION_FAILURES = {
  unavailable: 'deletion_not_sealed_yet',
  notSealed: 'deletion_not_sealed',
} as const;

/** By what a room's server says when it doesn't remove a message. */
const MODERATION_FAILURES: Partial<Record<string, FailureCode>> = {
  forbidden: 'moderation_forbidden',
  'not-allowed': 'moderation_forbidden',
  'not-authorized': 'moderation_forbidden',
  'feature-not-implemented': 'moderation_unknown',
  'service-unavailable': 'moderation_unknown',
};

/**
 * Gives an own message another text, also with its readers when it may have reached any. Fails with
 * a text for the user, and then everything is as it was.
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
    if (hasLeft) await sendEdit(peer, messageId, body);
    textOutbox().reword(messageId, body);
    useSession.getState().applyMessageCorrection(peer, messageId, body);
  });
}

async function sendEdit(peer: BareJid, targetId: string, body: string): Promise<void> {
  const id = newStanzaId('ed');
  const action = { v: 1, kind: 'edit', targetId, body } as const;
  await sendAction(peer, { id, action }, EDIT_FAILURES, (type, sealed) =>
    xml(
      'message',
      { type, to: peer, id },
      sealed,
      storeHint(),
      xml('active', { xmlns: NS.CHATSTATES }),
    ),
  );
  appLog.info('msg', 'correction sent', { peer, targetId });
}

/**
 * Deletes an own message, also for everyone who may have it. The own copy goes once the request is
 * out.
 */
export function retractMessage(peer: BareJid, messageId: string): Promise<void> {
  return textOutbox().hold(messageId, async (hasLeft) => {
    if (hasLeft) await sendRetraction(peer, messageId);
    useSession.getState().deleteMessageLocal(peer, messageId);
  });
}

async function sendRetraction(peer: BareJid, messageId: string): Promise<void> {
  const isGroup = isRoom(findContact(useSession.getState().contacts, peer));
  const targetId = (isGroup && roomStanzaId(peer, messageId)) || messageId;
  const id = newStanzaId('rt');
  const action = { v: 1, kind: 'retract', targetId } as const;
  await sendAction(peer, { id, action }, DELETION_FAILURES, (type, sealed) =>
    xml('message', { type, to: peer, id }, originIdChild(id), sealed, storeHint()),
  );
  appLog.info('msg', 'retract sent', { peer, messageId });
}

/**
 * Asks a room to remove anyone's message. An own one that only waits here is just taken back, and
 * where the room refuses, the members' devices are asked to delete it.
 */
export function moderateMessage(room: BareJid, messageId: string, reason?: string): Promise<void> {
  return textOutbox().hold(messageId, async (hasLeft) => {
    const guard = sessionGuard();
    const isMine = useSession.getState().findMessage(room, messageId)?.mine;
    if (hasLeft) {
      await sendModeration(room, messageId, reason).catch((error) => {
        if (!isMine || !guard.current()) throw error;
        return sendRetraction(room, messageId);
      });
    }
    if (guard.sameAccount()) useSession.getState().deleteMessageLocal(room, messageId);
  });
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
  const moderate = xml(
    'moderate',
    { xmlns: NS.MODERATE, id },
    xml('retract', { xmlns: NS.RETRACT }),
    reason ? xml('reason', null, reason) : null,
  );
  const iq = xml('iq', { type: 'set', to: room, id: newStanzaId('mod') }, moderate);
  await client.iqCaller.request(iq).catch((error) => {
    if (!(error instanceof StanzaRefusal)) throw error;
    throw new Failure(MODERATION_FAILURES[error.condition] ?? 'moderation_refused');
  });
  appLog.info('msg', 'moderation sent', { room, messageId });
}

export function deleteMessageForMe(peer: BareJid, messageId: string): void {
  useSession.getState().deleteMessageLocal(peer, messageId);
  appLog.info('msg', 'delete local only', { peer, messageId });
}

async function sendAction(
  peer: BareJid,
  { id, action }: { id: string; action: MessageAction },
  failures: ActionFailures,
  build: (type: 'chat' | 'groupchat', sealed: XmlElement[]) => XmlElement,
): Promise<void> {
  const client = requireXmpp();
  const guard = sessionGuard();
  const isGroup = isRoom(findContact(useSession.getState().contacts, peer));
  if (!omemoManager.canEncrypt()) throw new Failure(failures.unavailable);
  const members = isGroup ? await getMucOmemoRecipients(peer) : undefined;
  if (members?.length === 0) throw new Failure('change_without_readers');

  const payload = encodeMessageAction(action);
  const options = { members, messageId: id };
  const sealed = await omemoManager.encryptMessage(peer, payload, options);
  if (!sealed?.length || !guard.current()) throw new Failure(failures.notSealed);
  if (members) checkRecipients(peer, members);
  // Nobody could tell later that the others still have the old text.
  const wasTaken = await sendAndConfirm(client, build(isGroup ? 'groupchat' : 'chat', sealed));
  if (!guard.sameAccount()) throw new Failure('change_of_other_account');
  if (!wasTaken) throw new Failure('line_lost');
  if (!isGroup) noteSentChange({ id, peer, ...action });
}

/** The id under which the room itself keeps a message; only that one means the same to everybody. */
function roomStanzaId(room: BareJid, messageId: string): string | undefined {
  const message = useSession.getState().findMessage(room, messageId);
  return message && idInArchive(message, room);
}

function storeHint(): XmlElement {
  return xml('store', { xmlns: NS.HINTS });
}
