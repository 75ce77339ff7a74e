import { perAccount } from '../../chats/account';
import { findContact, isRoom } from '../../chats/contact-list';
import { encodeRecoveryContent } from '../../chats/recovery-content';
import { serverNow } from '../../chats/server-clock';
import { type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { mayHearOfUser } from '../../chats/unanswered';
import { type BareJid, bareJid } from '../../common/jid';
import { createQueues } from '../../common/queues';
import { omemoManager } from '../../omemo/manager';
import { whenRepaired } from '../../omemo/repair-phases';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { getXmpp } from '../../session/runtime';
import { loadChatHistory } from '../archive/history';
import { whenCaughtUp } from '../archive/sync-point';
import { sendAndConfirm } from '../sending/transmit';
import { createRecoveryLimits } from './limits';
import { missedInvites, noteInviteAsked } from './missed-invites';
import { getMessageRecoveryState, noteOutcome, noteRequest } from './requests';

const REPAIR_LIMIT_MS = 20_000;
/** For each person: a stranger's noise must not keep others from being asked. */
const MAX_RUNNING = 256;
const ROUND_SIZE = 256;
const ROUND_PAUSE_MS = 60_000;
/** A chat is often open before there is a line. */
const START_PAUSE_MS = 1_000;

const asking = perAccount(() => ({
  limits: createRecoveryLimits(),
  queues: createQueues(),
  running: new Map<string, Promise<boolean>>(),
  /** By person: what was asked for before may have told nobody anything. */
  repairedAt: new Map<string, number>(),
}));

/**
 * Asks the sender to send a message again that did not open here. True once the request is on its
 * way; never fails.
 */
export function requestMessageRecovery(person: BareJid, messageId: string): Promise<boolean> {
  const { queues, running } = asking();
  const key = `${person} ${messageId}`;
  const known = running.get(key);
  if (known) return known;
  const others = [...running.keys()].filter((other) => other.startsWith(`${person} `));
  if (others.length >= MAX_RUNNING) return Promise.resolve(false);
  const request = queues
    .run(person, () => ask(person, messageId))
    .catch((error) => {
      appLog.warn('omemo', 'message not asked for', { person, error });
      return false;
    })
    .finally(() => running.delete(key));
  running.set(key, request);
  return request;
}

/** Whether asking can help: a lock that waits for somebody's decision needs that. */
export function isRecoverable(message: ChatMessage): boolean {
  const { omemoError, mine, retracted, mucNick, lock, from, ts } = message;
  if (!omemoError || mine || retracted || mucNick) return false;
  if (isRoom(findContact(useSession.getState().contacts, from))) return false;
  return !lock || (lock === 'not_sealed' && isSealedForHereSince(bareJid(from), ts));
}

/** Asks for the locked messages of a chat for as long as it is open. Returns the end of it. */
export function recoverWhileOpen(peer: BareJid): () => void {
  let isOver = false;
  let timer: ReturnType<typeof setTimeout>;
  async function goRound(): Promise<void> {
    const guard = sessionGuard();
    const canAsk = () => !isOver && guard.current() && getXmpp() !== null;
    const isReady = canAsk() && omemoManager.isReady();
    if (isReady) await askForLocked(peer, canAsk);
    if (!isOver) timer = setTimeout(goRound, isReady && canAsk() ? ROUND_PAUSE_MS : START_PAUSE_MS);
  }
  void goRound();
  return () => {
    isOver = true;
    clearTimeout(timer);
  };
}

async function askForLocked(peer: BareJid, canAsk: () => boolean): Promise<void> {
  await loadChatHistory(peer);
  await whenCaughtUp();
  if (!canAsk() || !mayHearOfUser(peer)) return;
  const locked = useSession.getState().messagesWith(peer).filter(isRecoverable);
  const unasked = locked.filter((message) => getMessageRecoveryState(message) !== 'waiting');
  for (const { id } of unasked.slice(0, ROUND_SIZE)) {
    if (!canAsk()) break;
    await requestMessageRecovery(peer, id);
  }
  for (const { id, ts } of missedInvites(peer)) {
    if (!canAsk() || !isSealedForHereSince(peer, ts)) break;
    const isSent = await askForInvite(peer, id, canAsk).catch((error) => {
      appLog.info('msg', 'invitation not asked for', { peer, id, error });
    });
    if (isSent) noteInviteAsked(id);
  }
}

async function askForInvite(peer: BareJid, id: string, canAsk: () => boolean): Promise<boolean> {
  const client = getXmpp();
  const request = (await asking().limits.turn(peer, id)) && (await sealRequest(peer, id));
  return request && client && canAsk() ? sendAndConfirm(client, request) : false;
}

/** There is a new session: what was asked for on the broken one has told nobody anything. */
export async function askAgain(peer: BareJid): Promise<void> {
  asking().repairedAt.set(peer, serverNow());
  await loadChatHistory(peer);
  askNext(peer);
}

/** One after the other, as only an answer shows that the next request will be read. */
export function askNext(peer: BareJid, answeredId?: string): void {
  const { messagesWith } = useSession.getState();
  const unheard = messagesWith(peer).find(
    (message) =>
      message.id !== answeredId &&
      getMessageRecoveryState(message) === 'waiting' &&
      !isHeard(peer, message),
  );
  if (unheard) void requestMessageRecovery(peer, unheard.id);
}

async function ask(person: BareJid, messageId: string): Promise<boolean> {
  const guard = sessionGuard();
  const { limits } = asking();
  const find = () => {
    const message = useSession.getState().findMessage(person, messageId);
    return guard.current() && message && isRecoverable(message) ? message : undefined;
  };
  await loadChatHistory(person);
  await whenRepaired(person, REPAIR_LIMIT_MS);
  const wanted = find();
  if (!wanted || !(await omemoManager.whenReady())) return false;
  if (getMessageRecoveryState(wanted) === 'waiting' && isHeard(person, wanted)) return true;
  if (!(await limits.turn(person, messageId))) return false;

  const request = await sealRequest(person, messageId);
  const message = find();
  const client = getXmpp();
  if (!message || !client) return false;
  const isNoted = request !== null && (await noteRequest(person, message));
  let isSent = false;
  try {
    isSent = isNoted && guard.current() && (await sendAndConfirm(client, request));
  } finally {
    if (guard.sameAccount()) noteOutcome(person, messageId, isSent ? 'waiting' : 'failed');
  }
  return isSent;
}

async function sealRequest(person: BareJid, messageId: string): Promise<XmlElement | null> {
  const id = `omrec-${crypto.randomUUID()}`;
  const text = encodeRecoveryContent({ type: 'request', messageId });
  const sealed = await omemoManager.encryptMessage(person, text, { messageId: id });
  return sealed && xml('message', { type: 'chat', to: person, id }, sealed);
}

/** Whether the request was made on the session that there is now. */
function isHeard(peer: BareJid, { recoveryRequest }: ChatMessage): boolean {
  const repairedAt = asking().repairedAt.get(peer) ?? 0;
  return !recoveryRequest || recoveryRequest.requestedAt >= repairedAt;
}

/** The sender seals new messages for this device, and would seal old ones. */
function isSealedForHereSince(peer: BareJid, ts: number): boolean {
  const opened = useSession
    .getState()
    .messagesWith(peer)
    .findLast(({ mine, encrypted, omemoError }) => !mine && encrypted && !omemoError);
  return opened !== undefined && opened.ts > ts;
}
