import { type Account, currentAccount } from '../../chats/account';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import type { ChatMessage, MessageMap } from '../../chats/types';
import { omemoManager } from '../../omemo/manager';
import { omemoPlan } from '../../omemo/plan';
import type { ProvenDevice } from '../../omemo/transfer-proofs';
import { setDeviceTrust } from '../../omemo/trust';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { runSteps } from '../../platform/steps';
import { getXmpp } from '../../session/runtime';
import { exportAllHistory } from '../archive/history-transfer';
import { formatMegabytes } from '../files/file-size';
import { fetchUploadLimit, uploadFile } from '../files/upload';
import { TRANSFER_NS } from '../receiving/incoming-stanza';
import { sendAndConfirm } from '../sending/transmit';
import { archiveText } from './archive-text';
import { sealArchive } from './sealed-archive';
import { parseTransferCode, signedPart, type TransferCode } from './transfer-code';
import {
  deriveTransferKey,
  exportPublicKeyB64url,
  importPublicKeyB64url,
  newEcdhKeyPair,
} from './transfer-key';

/** A new device may stand on the server's list a moment later than on its own screen. */
const LOOK_AGAIN_MS = 2500;
/** The new device waits ten minutes for news, and a long history may take an hour to upload. */
const NEWS_EVERY_MS = 120_000;
/** The upload may have taken so long that the line is just being renewed. */
const LINE_LIMIT_MS = 30_000;
const LINE_RETRY_MS = 1000;

/** With the device that has signed the code. */
export interface PreparedHistorySend extends ProvenDevice {
  payload: TransferCode;
  chats: number;
  messages: number;
}

export interface SentHistory {
  messages: number;
  bytes: number;
  /** Why the new device could not be marked as verified; it gets its history all the same. */
  trustRefusal?: string;
}

/** One of the last two is the end. */
interface SendCallbacks {
  onStatus(text: string): void;
  onDone(sent: SentHistory): void;
  onError(text: string): void;
}

/**
 * On the old device: reads the new one's code, and tells whose it is and what would be sent. Fails
 * for codes that no device of the account has signed.
 */
export async function prepareHistorySend(codeText: string): Promise<PreparedHistorySend> {
  const payload = parseTransferCode(codeText);
  const isWhole = payload && (await importPublicKeyB64url(payload.k).catch(() => null));
  if (!isWhole) throw new Failure('transfer_code_unread');
  const signer = await findSigner(payload);
  const chats = await readHistory();
  const messages = countMessages(chats);
  return { payload, ...signer, chats: Object.keys(chats).length, messages };
}

/** Sends the whole history, sealed for the code alone. Whatever fails comes as `onError`. */
export async function sendHistoryTransfer(
  prepared: PreparedHistorySend,
  { markVerified }: { markVerified: boolean },
  { onStatus, onDone, onError }: SendCallbacks,
): Promise<void> {
  const { payload, deviceId } = prepared;
  const { id } = payload;
  const account = currentAccount();
  const tell = () => {
    const news = transferMessage(account, xml('preparing', { xmlns: TRANSFER_NS, id }));
    if (account.isCurrent())
      getXmpp()
        ?.send(news)
        .catch(() => {});
  };
  const telling = setInterval(tell, NEWS_EVERY_MS);
  try {
    if (!account.jid) throw new Failure('transfer_logged_out');
    tell();
    onStatus('Собираю историю…');
    const chats = await readHistory();
    const messages = countMessages(chats);
    if (messages === 0) throw new Failure('transfer_empty');

    onStatus('Шифрую архив…');
    const { privateKey, publicKey } = await newEcdhKeyPair();
    const key = await deriveTransferKey(privateKey, await importPublicKeyB64url(payload.k), id);
    const { file, sha } = await sealArchive(key, archiveText(account.jid, chats));

    onStatus('Загружаю на сервер…');
    await checkSize(file.size);
    const name = `history-transfer-${id}.bin`;
    const { getUrl: url } = await uploadFile(file, name, 'application/octet-stream');

    onStatus('Отправляю ссылку новому устройству…');
    const spub = await exportPublicKeyB64url(publicKey);
    const notice = { xmlns: TRANSFER_NS, id, url, spub, sha, bytes: file.size };
    await sendNotice(account, transferMessage(account, xml('transfer', notice)));

    const sent: SentHistory = { messages, bytes: file.size };
    if (markVerified) {
      try {
        setDeviceTrust(account.jid, deviceId, 'verified');
        void runSteps(omemoPlan.trustChanged);
      } catch (error) {
        sent.trustRefusal = errorText(error);
      }
    }
    appLog.info('transfer', 'send done', { id, ...sent, markVerified });
    onDone(sent);
  } catch (error) {
    appLog.warn('transfer', 'send failed', { id, error });
    onError(errorText(error));
  } finally {
    clearInterval(telling);
  }
}

/** For the account's other devices, as they are now. */
function transferMessage({ jid }: Account, content: XmlElement): XmlElement {
  // Some servers drop a headline that is addressed to the own account.
  const attributes = { type: 'chat', to: jid, id: newStanzaId('tr') };
  return xml('message', attributes, content, xml('no-store', { xmlns: NS.HINTS }));
}

/** The account's device that shows the code. */
async function findSigner(code: TransferCode): Promise<ProvenDevice> {
  const { fp, sig: signatureB64 } = code;
  if (!fp || !signatureB64) throw new Failure('transfer_code_unsigned');
  const { jid } = currentAccount();
  const find = () =>
    omemoManager.checkTransferCode(signedPart(jid, code), { fingerprint: fp, signatureB64 });
  const device = await find();
  if (device) return device;
  await sleep(LOOK_AGAIN_MS);
  const late = await find();
  if (!late) throw new Failure('transfer_code_foreign');
  return late;
}

/** Every chat that has messages to show on another device. */
async function readHistory(): Promise<MessageMap> {
  const { chats } = await exportAllHistory().catch((error) => {
    appLog.warn('transfer', 'history not complete', error);
    throw new Failure('backup_history_unread');
  });
  const lists = Object.entries(chats).map(([chatKey, list]) => [chatKey, list.filter(hasContent)]);
  return Object.fromEntries(lists.filter(([, list]) => list?.length));
}

function countMessages(chats: MessageMap): number {
  return Object.values(chats).reduce((sum, list) => sum + list.length, 0);
}

/** A file that hasn't left lies on this device only. */
function hasContent({ body, mediaKind = 'text', retracted }: ChatMessage): boolean {
  return body !== '' || mediaKind === 'text' || retracted === true;
}

async function checkSize(bytes: number): Promise<void> {
  const limit = await fetchUploadLimit();
  if (limit === null || bytes <= limit) return;
  const sizes = `${formatMegabytes(bytes)}, а сервер принимает до ${formatMegabytes(limit)}`;
  throw new Failure('transfer_too_large', sizes);
}

/** Only once the server has it, the new device can hear of the archive. */
async function sendNotice(account: Account, notice: XmlElement): Promise<void> {
  const deadline = performance.now() + LINE_LIMIT_MS;
  for (;;) {
    if (!account.isCurrent()) throw new Failure('transfer_account_changed');
    const client = getXmpp();
    if (client && (await sendAndConfirm(client, notice).catch(() => false))) return;
    if (performance.now() > deadline) throw new Failure('transfer_no_line');
    await sleep(LINE_RETRY_MS);
  }
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
