import { idInArchive } from '../../chats/message-ids';
import { NS, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { omemoManager } from '../../omemo/manager';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { requireXmpp } from '../../session/runtime';
import { sealedControls } from '../../signals/sealing';
import { originIdChild } from '../receiving/stanza-readers';
import { checkRecipients } from '../rooms/readers';
import type { OutgoingMessage } from './outbox-items';
import { encodeMessageAction, type MessageAction, type MessageChange } from './payloads';
import { sendTarget } from './send-target';
import { noteSentChange } from './sent-changes';
import { findReaders } from './transmit';

/** Seals what changes an earlier message, and hands it to the connection as `transmitText` does. */
export async function transmitChange(
  item: OutgoingMessage,
  change: MessageChange,
): Promise<{ isTaken: Promise<boolean> }> {
  const { id, to } = item;
  const client = requireXmpp();
  const guard = sessionGuard();
  const type = sendTarget(to).isGroup ? 'groupchat' : 'chat';
  const members = await findReaders(item);
  const content =
    change.kind === 'react'
      ? await sealReaction(item, type, change)
      : await sealAction(item, members, change);
  if (!guard.current()) throw new Failure('line_lost');
  if (members) checkRecipients(to, members);
  const stanza = xml('message', { type, to, id }, content, xml('store', { xmlns: NS.HINTS }));
  const isTaken = client.isTaken(stanza);
  await client.send(stanza);
  // Another own device may edit the same text in this moment. What comes before the answer is the older edit.
  if (change.kind === 'edit') client.askTaken().catch(() => {});
  if (!members && change.kind !== 'react') noteSentChange({ id, peer: to, ...change });
  appLog.info('msg', 'change sent', { id, to, kind: change.kind });
  return { isTaken };
}

function sealReaction(
  { id, to, ts }: OutgoingMessage,
  type: 'chat' | 'groupchat',
  { targetId, seenEdit, emojis }: Extract<MessageChange, { kind: 'react' }>,
): Promise<XmlElement[]> {
  const reactions = emojis.map((emoji) => xml('reaction', null, emoji));
  const message = type === 'groupchat' && useSession.getState().findMessage(to, targetId);
  const idInRoom = message ? idInArchive(message, to) : undefined;
  // Older versions know the edit by its id alone.
  const [edit, words] = seenEdit?.split(' ') ?? [];
  const target = { id: targetId, 'stanza-id': idInRoom, edit, words };
  const payload = xml('reactions', { xmlns: NS.REACTIONS, ...target }, reactions);
  const options = { issuedAt: ts, messageId: id };
  return sealedControls.sealControl('reactions', to, type, payload, options);
}

async function sealAction(
  { id, to }: OutgoingMessage,
  members: readonly string[] | undefined,
  action: MessageAction,
): Promise<(XmlElement | XmlElement[])[]> {
  const isEdit = action.kind === 'edit';
  const message = useSession.getState().findMessage(to, action.targetId);
  // Only the id that the room itself gave means the same to everybody.
  const idInRoom = members && !isEdit && message && idInArchive(message, to);
  const text = encodeMessageAction(idInRoom ? { ...action, targetId: idInRoom } : action);
  const sealed = await omemoManager.encryptMessage(to, text, { members, messageId: id });
  if (!sealed?.length) throw new Failure(isEdit ? 'edit_not_sealed' : 'deletion_not_sealed');
  return isEdit ? [sealed, xml('active', { xmlns: NS.CHATSTATES })] : [originIdChild(id), sealed];
}
