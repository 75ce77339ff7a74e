import { bareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { findContact, isRoom } from '../session/contact-list';
import { sessionGuard } from '../session/guard';
import { getXmpp } from '../session/runtime';
import { NS, newStanzaId, type XmlElement, xml } from '../session/stanza';
import { useSession } from '../session/store';
import { neighbours } from './neighbours';
import { rewordQueuedText } from './outbox';
import { encodeMessageAction, type MessageAction } from './payloads';
import { checkRecipients, getMucOmemoRecipients } from './rooms/readers';
import { originIdChild } from './stanza-readers';
import { checkCharacters } from './transmit';

const NO_RECIPIENTS = '🔒 Не найдены устройства участников группы.';
const ACCOUNT_CHANGED = 'Аккаунт сменился. Локальная история не изменена.';
const LINE_LOST = 'Связь с сервером прервалась. Попробуйте ещё раз.';
const NO_ROOM_ID =
  'У сообщения нет stanza-id группы – модерация невозможна. Такое бывает у старых сообщений, загруженных до обновления.';

interface ActionTexts {
  unavailable: string;
  notSealed: string;
}

const EDIT_TEXTS: ActionTexts = {
  unavailable: '🔒 Шифрование пока недоступно. Правка не отправлена.',
  notSealed: '🔒 Не удалось зашифровать правку. Попробуйте ещё раз.',
};
const RETRACT_TEXTS: ActionTexts = {
  unavailable: '🔒 Шифрование пока недоступно. Удаление не отправлено.',
  notSealed: '🔒 Не удалось защитить удаление. Повторите после подключения.',
};

/** Sends a new text for an own message, then shows it. Fails with a text for the user. */
export async function correctMessage(peer: string, messageId: string, text: string): Promise<void> {
  const body = text.trim();
  if (!body) throw new Error('Пустой текст');
  checkCharacters(body);
  if (rewordQueuedText(messageId, body)) {
    useSession.getState().applyMessageCorrection(peer, messageId, body);
    return;
  }
  requireClient();
  const id = newStanzaId('ed');
  const action = { v: 1, kind: 'edit', targetId: messageId, body } as const;
  await sendAction(peer, { id, action }, EDIT_TEXTS, (type, sealed) =>
    xml(
      'message',
      { type, to: bareJid(peer), id },
      sealed,
      storeHint(),
      xml('active', { xmlns: NS.CHATSTATES }),
    ),
  );
  useSession.getState().applyMessageCorrection(peer, messageId, body);
  appLog.info('msg', 'correction sent', { peer, messageId });
}

/** Deletes an own message for everyone. The own copy goes once the request is out. */
export async function retractMessage(peer: string, messageId: string): Promise<void> {
  requireClient();
  const isGroup = isRoom(findContact(useSession.getState().contacts, peer));
  const targetId = (isGroup && roomStanzaId(peer, messageId)) || messageId;
  const id = newStanzaId('rt');
  const action = { v: 1, kind: 'retract', targetId } as const;
  await sendAction(peer, { id, action }, RETRACT_TEXTS, (type, sealed) =>
    xml('message', { type, to: bareJid(peer), id }, originIdChild(id), sealed, storeHint()),
  );
  useSession.getState().deleteMessageLocal(peer, messageId);
  appLog.info('msg', 'retract sent', { peer, messageId });
}

/** Asks a room to remove anyone's message. */
export async function moderateMessage(
  room: string,
  messageId: string,
  reason?: string,
): Promise<void> {
  const client = requireClient();
  const guard = sessionGuard();
  const message = useSession.getState().findMessage(room, messageId);
  const id = roomStanzaId(room, messageId) ?? (message?.fromArchive ? message.id : undefined);
  if (!id) throw new Error(NO_ROOM_ID);
  await client.iqCaller.request(
    xml(
      'iq',
      { type: 'set', to: bareJid(room), id: newStanzaId('mod') },
      xml(
        'moderate',
        { xmlns: NS.MODERATE, id },
        xml('retract', { xmlns: NS.RETRACT }),
        reason ? xml('reason', null, reason) : null,
      ),
    ),
  );
  if (guard.sameAccount()) useSession.getState().deleteMessageLocal(room, messageId);
  appLog.info('msg', 'moderation sent', { room, messageId });
}

export function deleteMessageForMe(peer: string, messageId: string): void {
  useSession.getState().deleteMessageLocal(peer, messageId);
  appLog.info('msg', 'delete local only', { peer, messageId });
}

async function sendAction(
  peer: string,
  { id, action }: { id: string; action: MessageAction },
  texts: ActionTexts,
  build: (type: 'chat' | 'groupchat', sealed: XmlElement[]) => XmlElement,
): Promise<void> {
  const client = requireClient();
  const guard = sessionGuard();
  const { encryption } = neighbours;
  const isGroup = isRoom(findContact(useSession.getState().contacts, peer));
  if (!encryption.canEncrypt()) throw new Error(texts.unavailable);
  const members = isGroup ? await getMucOmemoRecipients(peer) : undefined;
  if (members?.length === 0) throw new Error(NO_RECIPIENTS);

  const payload = encodeMessageAction(action);
  const options = { members, messageId: id };
  const sealed = await encryption.encryptMessage(bareJid(peer), payload, options);
  if (!sealed?.length || !guard.current()) throw new Error(texts.notSealed);
  if (members) checkRecipients(peer, members);
  const stanza = build(isGroup ? 'groupchat' : 'chat', sealed);
  // Nobody could tell later that the others still have the old text.
  const isTaken = client.isTaken(stanza);
  await client.send(stanza);
  const wasTaken = await isTaken;
  if (!guard.sameAccount()) throw new Error(ACCOUNT_CHANGED);
  if (!wasTaken) throw new Error(LINE_LOST);
}

function requireClient() {
  const client = getXmpp();
  if (!client || !useSession.getState().jid) throw new Error('Not connected');
  return client;
}

/** The id under which the room itself keeps a message; only that one means the same to everybody. */
function roomStanzaId(room: string, messageId: string): string | undefined {
  const message = useSession.getState().findMessage(room, messageId);
  return message?.stanzaIds?.find(({ by }) => bareJid(by) === bareJid(room))?.id;
}

function storeHint(): XmlElement {
  return xml('store', { xmlns: NS.HINTS });
}
