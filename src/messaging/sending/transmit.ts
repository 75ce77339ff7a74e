import { serverNow } from '../../chats/server-clock';
import { NS, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ReceiptState } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { EncryptRefusal } from '../../omemo/encrypt-refusal';
import { omemoManager } from '../../omemo/manager';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { requireXmpp, type XmppClient } from '../../session/runtime';
import { loadChatHistory } from '../archive/history';
import { isCaughtUp } from '../archive/sync-point';
import { originIdChild } from '../receiving/stanza-readers';
import { checkRecipients, getMucOmemoRecipients, mustWaitForRoom } from '../rooms/readers';
import { absenceFrom } from '../rooms/standing';
import { checkLink, needsUpload, type OutgoingMessage } from './outbox-items';
import { encodeMediaDescriptor } from './payloads';
import { useSendProgress } from './send-progress';
import { sendTarget } from './send-target';

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to find.
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/;

/** What leaves later than this after it was written says so. */
const PROMPT_MS = 1000;

/** Fails on a text that some clients could not show or store. */
export function checkCharacters(body: string): void {
  if (CONTROL_CHARACTERS.test(body)) throw new Failure('text_unprintable');
}

/** Sends a stanza; false when the line ended before the server confirmed it. */
export async function sendAndConfirm(client: XmppClient, stanza: XmlElement): Promise<boolean> {
  const isTaken = client.isTaken(stanza);
  await client.send(stanza);
  return isTaken;
}

/**
 * Encrypts a text and hands it to the connection. It never sends anything in the clear. `isTaken` tells later whether the server got it.
 */
export async function transmitText(item: OutgoingMessage): Promise<{ isTaken: Promise<boolean> }> {
  const { id, to, body } = item;
  const guard = sessionGuard();
  // Otherwise the stored message would come later, and still be on its way.
  await loadChatHistory(to);
  const client = requireXmpp();
  if (!guard.current()) throw new Failure('line_lost');
  const { isGroup } = sendTarget(to);
  const { startSend, updateStage, addLog, finishSuccess } = useSendProgress.getState();
  appLog.info('msg', 'SEND_STEP build', { id, to, len: body.length, isGroup });
  startSend(to, id, 'Шифрование OMEMO...', isGroup ? 'Групповой чат' : 'Личный чат');
  addLog(to, `Инициализация отправки id=${id}`);
  try {
    const sealed = await seal(item);
    const stanza = buildStanza(item, isGroup, sealed);
    const size = `${sealed.length} блоков, ${String(stanza).length} байт`;
    addLog(to, `OMEMO: ключи сформированы (${size})`, 'ok');
    updateStage(to, 'transmitting', 'Связь с орвантой (XMPP)...', 'Передача станзы на сервер');
    const isTaken = client.isTaken(stanza);
    await client.send(stanza);
    addLog(to, 'Станза принята шлюзом сервера', 'ok');
    const receipt = isGroup ? undefined : receiptOfSent(id);
    const sent = { receipt, encrypted: true, sendError: undefined };
    useSession.getState().patchOwnMessage(id, sent);
    finishSuccess(to, 'Сообщение отправлено на сервер', 'На сервере');
    appLog.marker('SEND_END', { id, to });
    return { isTaken };
  } catch (error) {
    const text = errorText(error);
    addLog(to, `Не ушло: ${text}`, 'warn');
    appLog.warn('msg', 'SEND_ATTEMPT_FAIL', { id, err: text });
    throw error;
  }
}

/**
 * Before there are keys, and in a room before its readers are settled, no attempt can succeed. And
 * what may have arrived is not sent again before the archive has told.
 */
export function mustWait({ to, hasLeft }: OutgoingMessage): boolean {
  if (!omemoManager.canEncrypt()) return true;
  return sendTarget(to).isGroup ? mustWaitForRoom(to) : hasLeft === true && !isCaughtUp();
}

/**
 * Whom a text is for may not have come to the household yet, and a room's has to reach everybody. A
 * file waits for as long as the server doesn't refuse it for good, and a change has no place where its
 * failure could stand.
 */
export function canWait(message: OutgoingMessage, error: unknown): boolean {
  if (message.change) return true;
  if (sendTarget(message.to).isGroup) return !absenceFrom(message.to);
  if (needsUpload(message)) return true;
  return error instanceof EncryptRefusal && error.reason === 'no_devices';
}

/** Whom a message to a room is sealed for; undefined for a person's. Fails while there is nobody. */
export async function findReaders({ to, file }: OutgoingMessage): Promise<BareJid[] | undefined> {
  if (!sendTarget(to).isGroup) return undefined;
  const readers = await getMucOmemoRecipients(to);
  if (readers.length > 0) return readers;
  throw new Failure(file ? 'file_without_readers' : 'message_without_readers');
}

async function seal(message: OutgoingMessage): Promise<XmlElement[]> {
  const { updateStage, addLog } = useSendProgress.getState();
  const guard = sessionGuard();
  const { id, to, body, file } = message;
  checkCharacters(body);
  const text = file ? encodeMediaDescriptor({ body, ...file }) : body;
  if (!omemoManager.canEncrypt()) throw new Failure('message_not_sealed_yet');
  updateStage(to, 'encrypting', 'Шифрование OMEMO...', 'Генерация ключей шифрования');
  addLog(to, `Шифрование сообщения (${body.length} симв.) для устройств ${to}`);
  const members = await findReaders(message);
  const sealed = await omemoManager.encryptMessage(to, text, { members, messageId: id });
  if (!guard.current()) throw new Failure('line_lost');
  if (!sealed?.length) {
    const reason = omemoManager.getLastEncryptReason() ?? 'error';
    const words = omemoManager.getLastEncryptError();
    if (words) throw new EncryptRefusal(reason, 'explained', words);
    throw new EncryptRefusal(reason, file ? 'file_not_sealed' : 'not_sealed');
  }
  checkLink(message);
  if (members) checkRecipients(to, members);
  return sealed;
}

function buildStanza(
  { id, to, ts, replyTo, isAside }: OutgoingMessage,
  isGroup: boolean,
  sealed: XmlElement[],
): XmlElement {
  return xml(
    'message',
    { type: isGroup ? 'groupchat' : 'chat', to, id },
    originIdChild(id),
    sealed,
    replyTo && xml('reply', { xmlns: NS.REPLY, to: bareJid(replyTo.from), id: replyTo.id }),
    xml('active', { xmlns: NS.CHATSTATES }),
    !isGroup && xml('request', { xmlns: NS.RECEIPTS }),
    // Otherwise the own other devices would think that its writer has read all that came before it.
    (isAside || serverNow() - ts > PROMPT_MS) &&
      xml('delay', { xmlns: NS.DELAY, stamp: new Date(ts).toISOString() }),
  );
}

/** A text that is sent once more may have arrived the first time. */
function receiptOfSent(id: string): ReceiptState {
  const receipt = useSession.getState().findOwnMessage(id)?.receipt;
  return receipt === 'delivered' || receipt === 'displayed' ? receipt : 'sent';
}
