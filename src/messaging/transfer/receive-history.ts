import { currentAccount, perAccount } from '../../chats/account';
import { findContact } from '../../chats/contact-list';
import { peerIn } from '../../chats/conversation';
import type { XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bytesToHex } from '../../common/bytes';
import { type BareJid, bareJid, jidLocal } from '../../common/jid';
import { normalizeFingerprint } from '../../omemo/fingerprint';
import { omemoManager } from '../../omemo/manager';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { unwrapCarbon } from '../../session/carbons';
import { type HistoryPlace, historyPlace, importHistory } from '../archive/history-transfer';
import { fetchMedia } from '../files/fetch-media';
import { createPlainOpener } from '../files/open-sealed';
import { TRANSFER_NS } from '../receiving/incoming-stanza';
import { readArchive } from './archive-text';
import { openArchive } from './sealed-archive';
import { encodeTransferCode, signedPart } from './transfer-code';
import {
  deriveTransferKey,
  exportPublicKeyB64url,
  importPublicKeyB64url,
  newEcdhKeyPair,
} from './transfer-key';

/** So long may the old device say nothing; fetching its archive may take as long as it needs. */
const TRANSFER_SESSION_TTL_MS = 600_000;

export interface ReceivedHistory {
  chats: number;
  messages: number;
  place: HistoryPlace;
}

/** One of the last two ends the session. */
interface ReceiveCallbacks {
  onStatus(text: string): void;
  onDone(received: ReceivedHistory): void;
  onError(text: string): void;
}

interface TransferSession extends ReceiveCallbacks {
  id: string;
  privateKey: CryptoKey;
  /** Runs until the archive is there to be fetched. */
  expiry: ReturnType<typeof setTimeout> | undefined;
  isReceiving: boolean;
  ending: AbortController;
}

const pendingTransfers = perAccount(() => new Map<string, TransferSession>());

/** On the new device: makes the code that the old one reads, and waits for its archive. */
export async function startHistoryReceive(
  callbacks: ReceiveCallbacks,
): Promise<{ id: string; payload: string; fingerprint: string; expiresAt: number }> {
  const account = currentAccount();
  const sessions = pendingTransfers();
  const id = bytesToHex(crypto.getRandomValues(new Uint8Array(16)));
  const { privateKey, publicKey } = await newEcdhKeyPair();
  const k = await exportPublicKeyB64url(publicKey);
  const proof = await omemoManager.proveTransferCode(signedPart(account.jid, { id, k }));
  const { fingerprint, signatureB64: sig } = proof;
  const session: TransferSession = {
    ...callbacks,
    id,
    privateKey,
    expiry: undefined,
    isReceiving: false,
    ending: new AbortController(),
  };
  sessions.set(id, session);
  waitForNews(session);
  appLog.info('transfer', 'receive session started', { id });
  const payload = encodeTransferCode({ id, k, fp: normalizeFingerprint(fingerprint), sig });
  return { id, payload, fingerprint, expiresAt: Date.now() + TRANSFER_SESSION_TTL_MS };
}

/** Nobody waits for the archive any more. */
export function cancelHistoryReceive(id: string): void {
  const session = pendingTransfers().get(id);
  if (session) settle(session);
}

/** Message route: takes what an old device says about its archive. */
export function handleTransferStanza(message: XmlElement): boolean {
  const { jid: me } = currentAccount();
  const inner = unwrapCarbon(message, me)?.message ?? message;
  const progress = inner.getChild('preparing', TRANSFER_NS);
  const notice = progress ?? inner.getChild('transfer', TRANSFER_NS);
  if (!notice) return false;
  const isOwn = [message, inner].every(({ attrs }) => bareJid(attrs.from ?? me) === me);
  const { id = '' } = notice.attrs;
  const session = pendingTransfers().get(id);
  if (!isOwn || !session || session.isReceiving) {
    appLog.info('transfer', 'transfer element without pending session', { id, isOwn });
    return true;
  }
  if (progress) {
    session.onStatus('Старое устройство готовит архив…');
    waitForNews(session);
    return true;
  }
  session.isReceiving = true;
  clearTimeout(session.expiry);
  receiveHistoryArchive(session, notice).catch((error) => fail(session, error));
  return true;
}

function waitForNews(session: TransferSession): void {
  clearTimeout(session.expiry);
  const expire = () => fail(session, new Failure('transfer_expired'));
  session.expiry = setTimeout(expire, TRANSFER_SESSION_TTL_MS);
}

async function receiveHistoryArchive(session: TransferSession, notice: XmlElement): Promise<void> {
  const { id, privateKey, onStatus, onDone, ending } = session;
  const { signal } = ending;
  const account = currentAccount();
  const { url, spub, sha } = notice.attrs;
  if (!url || !spub || !sha) throw new Failure('transfer_incomplete');

  onStatus('Скачиваю архив…');
  const sealed = await fetchMedia(url, async (fetch) => {
    const store = createPlainOpener();
    await fetch({ signal, onPiece: store.take });
    return store.finish('');
  });

  onStatus('Расшифровываю…');
  const key = await deriveTransferKey(privateKey, await importPublicKeyB64url(spub), id);
  const { chats, names } = await readArchive(
    account.jid,
    openArchive(key, sealed, sha.toLowerCase()),
  );
  signal.throwIfAborted();
  if (!account.isCurrent()) throw new Failure('transfer_account_changed');

  onStatus('Импортирую историю…');
  const { added, replaced } = await importHistory(Object.fromEntries(chats));
  if (!account.isCurrent()) throw new Failure('transfer_account_changed');
  for (const [chatKey, name] of names)
    fillTransferredContactName(peerIn(chatKey, account.jid), name);
  const messages = [...chats.values()].reduce((sum, list) => sum + list.length, 0);
  const received = { chats: chats.size, messages, place: await historyPlace() };
  appLog.info('transfer', 'import done', { id, ...received, added, replaced });
  if (settle(session)) onDone(received);
}

/** A name that the user or the server has given stays. */
function fillTransferredContactName(peer: BareJid, name: string): void {
  const { contacts, setContactName } = useSession.getState();
  const contact = findContact(contacts, peer);
  if (contact && [peer, jidLocal(peer)].includes(contact.name)) setContactName(peer, name);
}

function fail(session: TransferSession, error: unknown): void {
  if (!settle(session)) return;
  appLog.warn('transfer', 'receive failed', { id: session.id, error });
  session.onError(errorText(error));
}

/** Ends the session; false when it was over already, also because its account has left. */
function settle(session: TransferSession): boolean {
  clearTimeout(session.expiry);
  session.ending.abort();
  return pendingTransfers().delete(session.id);
}
