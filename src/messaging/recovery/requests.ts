import { getBridge } from '../../bridge/bridge';
import { perAccount } from '../../chats/account';
import { accountRecord } from '../../chats/account-record';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { ChatMessage, RecoveryRequestState } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { isHistoryStored } from '../archive/history';

const REQUEST_LIFE_MS = 7 * 24 * 60 * 60_000;
const CLOCK_TOLERANCE_MS = 5 * 60_000;
const KEPT_KEY = 'orvanta:message-recovery-authorizations:1:';
const MAX_KEPT = 256;

/** A browser keeps no messages, so it keeps apart which ones were asked for. */
interface KeptRequest {
  peer: string;
  messageId: string;
  requestedAt: number;
  expiresAt: number;
}

const kept = perAccount(({ jid }) =>
  accountRecord(bareJid(encodeURIComponent(jid)), KEPT_KEY, readRequests),
);

/** Requests on their way to the server. Only here: one that is cut short was never made. */
const leaving = perAccount(() => new Set<string>());
const keyOf = (peer: BareJid, messageId: string) => `${peer} ${messageId}`;

/** How far the request for a message that did not open is. */
export function getMessageRecoveryState(
  message: ChatMessage,
): 'idle' | 'waiting' | 'failed' | 'expired' {
  if (!message.omemoError) return 'idle';
  if (leaving().has(keyOf(bareJid(message.from), message.id))) return 'waiting';
  const request = message.recoveryRequest ?? keptRequest(bareJid(message.from), message.id);
  if (!request) return 'idle';
  if (request.state === 'failed') return 'failed';
  return isRunning(request) ? 'waiting' : 'expired';
}

export function keptRequest(peer: BareJid, messageId: string): RecoveryRequestState | undefined {
  const known = kept()
    .read()
    .find((request) => request.peer === peer && request.messageId === messageId);
  return known && { ...known, state: 'waiting' };
}

/** Notes that a message is being asked for, so that an answer is taken; false when that won't last. */
export async function noteRequest(peer: BareJid, message: ChatMessage): Promise<boolean> {
  const requestedAt = serverNow();
  const expiresAt = requestedAt + REQUEST_LIFE_MS;
  const request = { requestedAt, expiresAt, state: 'failed' } as const;
  const asked = { ...message, recoveryRequest: request };
  leaving().add(keyOf(peer, message.id));
  if (!useSession.getState().replaceMessage(peer, message, asked)) return false;
  if (getBridge().historyPut) return isHistoryStored();
  return keep({ peer, messageId: message.id, requestedAt, expiresAt });
}

/** The server has the request, or it has reached nobody and may be made again. */
export function noteOutcome(
  peer: BareJid,
  messageId: string,
  state: RecoveryRequestState['state'],
): void {
  leaving().delete(keyOf(peer, messageId));
  const { findMessage, replaceMessage } = useSession.getState();
  const message = findMessage(peer, messageId);
  if (!message?.omemoError) return;
  const { requestedAt = serverNow(), expiresAt = requestedAt } = message.recoveryRequest ?? {};
  const recoveryRequest = { requestedAt, expiresAt, state };
  replaceMessage(peer, message, { ...message, recoveryRequest });
}

function isRunning({ requestedAt, expiresAt }: Omit<RecoveryRequestState, 'state'>): boolean {
  const now = serverNow();
  return (
    requestedAt <= now + CLOCK_TOLERANCE_MS &&
    expiresAt > Math.max(requestedAt, now) &&
    expiresAt <= requestedAt + REQUEST_LIFE_MS
  );
}

/** An answer stands in the archive as well, and each start of a browser reads that again. */
function keep(request: KeptRequest): boolean {
  const others = kept()
    .read()
    .filter(({ peer, messageId }) => peer !== request.peer || messageId !== request.messageId);
  return kept().write([...others, request].slice(-MAX_KEPT));
}

function readRequests(stored: unknown): readonly KeptRequest[] {
  return Array.isArray(stored) ? stored.filter(isKeptRequest).filter(isRunning) : [];
}

function isKeptRequest(value: unknown): value is KeptRequest {
  return (
    isRecord(value) &&
    typeof value.peer === 'string' &&
    typeof value.messageId === 'string' &&
    Number.isSafeInteger(value.requestedAt) &&
    Number.isSafeInteger(value.expiresAt)
  );
}
