import { isViewed, onIncomingMessage } from '../../alerts/incoming-message';
import { getBridge } from '../../bridge/bridge';
import { currentAccount, perAccount } from '../../chats/account';
import { forgotten } from '../../chats/forgotten';
import { hasRecoveryStanzaId } from '../../chats/hidden-bodies';
import { idInArchive, joinStanzaIds, originIdOf } from '../../chats/message-ids';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { ChatMessage, StanzaIdRef } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { withFields } from '../../common/record';
import { encryptedElement } from '../../omemo/recognise';
import { appLog } from '../../platform/log';
import { runSteps } from '../../platform/steps';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { CONTROL_NS } from '../../signals/kinds';
import { lossesUnderWay } from '../../signals/routes';
import { messagingPlan } from '../plan';
import { takeChange } from '../receiving/changes';
import { applyPendingDisplayedSync } from '../receiving/displayed-sync';
import { messagesTakenIn } from '../receiving/incoming';
import { findKnown, withOwnNames } from '../receiving/known-message';
import type { ParsedMessage } from '../receiving/parse';
import { tellRead } from '../receiving/read-here';
import { handleReceiptsMarkers, sendReceipt } from '../receiving/receipts';
import { hasWaited } from '../receiving/stanza-readers';
import { addWithinReason } from '../receiving/strangers';
import { isWithoutKeys, joinsEarlier } from '../receiving/unopened';
import { isPrivateInRoom, withoutForeignWords } from '../rooms/private-message';
import { textOutbox } from '../sending/outbox';
import { noteRefusal } from '../sending/refusals';
import { type ArchiveItem, type ArchivePage, checkCurrent, queryArchive } from './archive-query';
import { createArchiveReader, type ReadItem } from './archived-message';
import { loadChatHistory } from './history';
import { timeAfter } from './message-times';
import {
  advanceMamSyncPoint,
  type MamSyncPoint,
  noteCatchUpEnd,
  syncPointAtStart,
} from './sync-point';

const DAY_MS = 24 * 60 * 60_000;
const MAM_CATCHUP_DAYS = 14;
const MAM_CATCHUP_PAGE_SIZE = 60;
/** After so many pages others get a turn before the next ones. */
const MAM_CATCHUP_MAX_PAGES = 25;
const RETRY_MS = 60_000;

const UNDERSTOOD: ReadItem = { parsed: null, isConsumed: true };

/** What of the account's messages is in memory; without a host they are nowhere else. */
const memory = perAccount(() => ({ isComplete: false, hasRooms: false }));

/** How far one connection has come with what was missed before it. */
interface CatchUp {
  me: BareJid;
  guard: SessionGuard;
  /** Whatever was there by then has been fetched when the catch-up ends. */
  beganAt: number;
  /** The stored point when the connection began. */
  start: MamSyncPoint;
  /** The point is still to come: what is taken in has been here before, and was counted then. */
  isBeforeStart: boolean;
  /** From when on messages are missing here, in milliseconds. */
  missingFrom: number;
  /** Up to where everything has been taken in. */
  point: MamSyncPoint;
  cursor: string | undefined;
  visited: Set<string>;
  /** A message did not open and may do so later, so the next connection begins before it. */
  isFrozen: boolean;
  /** The time of the last message in each chat, in the archive's order. */
  lastTs: Map<string, number>;
  pages: number;
  added: number;
}

/**
 * Online step: takes in what the account has received and sent while this device was away. What is
 * left after that follows by itself.
 */
export async function catchUpArchive(): Promise<void> {
  const { jid: me } = currentAccount();
  const start = syncPointAtStart();
  const isPastHere = Boolean(getBridge().historyPut) || memory().isComplete;
  const firstDay = serverNow() - MAM_CATCHUP_DAYS * DAY_MS;
  appLog.marker('MAM_CATCHUP_START', { ...start, isPastHere });
  const catchUp: CatchUp = {
    me,
    guard: sessionGuard(),
    // Archives stamp messages with whole seconds.
    beganAt: serverNow() - 1000,
    start,
    isBeforeStart: !isPastHere && (start.lastTs ?? 0) > firstDay,
    missingFrom: (isPastHere && start.lastTs) || firstDay,
    point: start,
    cursor: isPastHere ? start.lastId : undefined,
    visited: new Set(),
    isFrozen: false,
    lastTs: new Map(),
    pages: 0,
    added: 0,
  };
  if (!isPastHere && start.lastId) {
    // Two weeks are read once more here, and what is new comes before them.
    const { lastId: cursor, lastTs: missingFrom = firstDay } = start;
    const fresh = { visited: new Set<string>(), lastTs: new Map<string, number>() };
    await takePages({ ...catchUp, isBeforeStart: false, cursor, missingFrom, ...fresh });
    applyPendingDisplayedSync();
  }
  await goOn(catchUp);
}

/** Online step, once what was missed in the rooms has come. */
export function noteRoomsRead(): void {
  memory().hasRooms = true;
  notePast();
}

function notePast(): void {
  const { isComplete, hasRooms } = memory();
  if (getBridge().historyPut || !isComplete || !hasRooms) return;
  useSession.setState({ pastSince: serverNow() - MAM_CATCHUP_DAYS * DAY_MS });
}

async function goOn(catchUp: CatchUp): Promise<void> {
  const { guard } = catchUp;
  const pauseMs = await takePages(catchUp);
  applyPendingDisplayedSync();
  const { isFrozen, pages, added } = catchUp;
  appLog.marker('MAM_CATCHUP_DONE', { isFrozen, pages, added, pauseMs });
  void noteCatchUpEnd(pauseMs === null && !isFrozen);
  if (pauseMs === null) {
    memory().isComplete = true;
    notePast();
    // Also when there was nothing: what comes next is the first that this device misses.
    advance(catchUp, '', catchUp.beganAt);
    void advanceMamSyncPoint(catchUp.point);
    return;
  }
  setTimeout(() => {
    if (!guard.current()) return;
    goOn(catchUp).catch((error) => appLog.warn('mam', 'catch-up failed', error));
  }, pauseMs);
}

/** Takes in some pages; gives the pause before the next ones, or null when nothing is missing. */
async function takePages(catchUp: CatchUp): Promise<number | null> {
  let next = requestPage(catchUp);
  for (let count = 1; ; count++) {
    let page: ArchivePage;
    try {
      page = await next;
    } catch (error) {
      checkCurrent(catchUp.guard);
      appLog.warn('mam', 'catchup page failed', error);
      return RETRY_MS;
    }
    catchUp.pages += 1;
    const hasMore = !page.isComplete && page.last !== undefined && page.items.length > 0;
    if (page.last) catchUp.cursor = page.last;
    if (hasMore && count < MAM_CATCHUP_MAX_PAGES) {
      // It is on its way while this one is opened.
      next = requestPage(catchUp);
      next.catch(() => {});
    }
    await takePage(catchUp, page);
    if (!hasMore) return null;
    if (count === MAM_CATCHUP_MAX_PAGES) return 0;
  }
}

function requestPage({ cursor, missingFrom, visited, guard }: CatchUp): Promise<ArchivePage> {
  const range = { max: MAM_CATCHUP_PAGE_SIZE, after: cursor, start: missingFrom };
  return queryArchive({ ...range, visited }, guard);
}

async function takePage(catchUp: CatchUp, { items, last }: ArchivePage): Promise<void> {
  const { me, guard } = catchUp;
  // Who was behind a nick can't be told any more; those messages have come live, or never.
  const direct = items
    .filter(({ message }) => message.attrs.type !== 'groupchat' && !isPrivateInRoom(message))
    .map((item) => ({ ...item, message: withoutForeignWords(item.message) }));
  const peers = new Set(direct.map((item) => peerOf(item, me)));
  // Some of them may have come live as well, and must not be opened twice.
  await Promise.all([...[...peers].map(loadChatHistory), messagesTakenIn()]);
  checkCurrent(guard);

  const reader = createArchiveReader(me, { meBare: me });
  const read: ReadItem[] = [];
  while (read.length < direct.length) {
    // What a device has written after its owner took it off the list stays locked.
    const rest = direct.slice(read.length);
    const word = rest.find((item) => isOfLostDevice(item) && isMissedNews(item, catchUp));
    const part = word ? rest.slice(0, rest.indexOf(word) + 1) : rest;
    // What is opened together becomes durable together.
    const opened = part.map(async (item) => (isKnown(item, me) ? UNDERSTOOD : reader.read(item)));
    read.push(...(await Promise.all(opened)));
    checkCurrent(guard);
    if (word) await runSteps(messagingPlan.missedNews, word.message);
    await Promise.all(lossesUnderWay);
    checkCurrent(guard);
  }
  const later: (() => void)[] = [];
  for (const [at, item] of direct.entries()) takeItem(catchUp, item, read[at] ?? UNDERSTOOD, later);
  for (const rerun of reader.deferred) {
    const parsed = await rerun();
    checkCurrent(guard);
    const isAdded =
      parsed && useSession.getState().addMessage({ ...parsed.msg, fromArchive: true });
    if (isAdded) catchUp.added += 1;
  }
  for (const apply of later) apply();
  if (last) advance(catchUp, last, undefined);
  void advanceMamSyncPoint(catchUp.point);
}

/** Takes in one message. What changes others comes `later`, when all of the page are stored. */
function takeItem(
  catchUp: CatchUp,
  item: ArchiveItem,
  { parsed, isConsumed }: ReadItem,
  later: (() => void)[],
): void {
  const { me, start } = catchUp;
  const { message, archiveId } = item;
  const peer = peerOf(item, me);
  if (item.ts && item.ts > (start.lastTs ?? 0)) catchUp.isBeforeStart = false;
  const known = findKnown(peer, message, me, archiveId);
  if (known) {
    const ts = timeOfKnown(catchUp, peer, known, item);
    noteArchived(peer, known, { by: me, id: archiveId }, ts);
    if (ts > known.ts) keepBehind(peer, known, ts, me);
    noteTime(catchUp, peer, ts);
  } else if (message.attrs.type === 'error') {
    noteRefusal(message);
  } else if (!parsed) {
    catchUp.isFrozen ||= !isConsumed && mayOpenLater(item);
    later.push(() => handleReceiptsMarkers(message, { meBare: me }));
    if (isMissedNews(item, catchUp) && !isOfLostDevice(item)) {
      later.push(() => void runSteps(messagingPlan.missedNews, message));
    }
  } else if (parsed.change) {
    const seen = seenUpTo(catchUp);
    later.push(() => takeChange(peer, parsed, seen));
  } else {
    catchUp.isFrozen ||= isWithoutKeys(parsed.msg);
    takeMessage(catchUp, peer, parsed);
  }
  if (archiveId === start.lastId) catchUp.isBeforeStart = false;
  advance(catchUp, archiveId, Math.max(item.ts ?? 0, catchUp.lastTs.get(peer) ?? 0));
}

function takeMessage(catchUp: CatchUp, peer: BareJid, parsed: ParsedMessage): void {
  const { msg: message, wantsReceipt, stanzaId, hasWaited } = parsed;
  const { me, start, isBeforeStart, lastTs } = catchUp;
  const ts = timeAfter(Math.max(lastTs.get(peer) ?? 0, seenUpTo(catchUp)), message.ts);
  const [named = message] = withOwnNames(peer, [message]);
  const placed: ChatMessage = { ...named, ts, receipt: message.mine ? 'delivered' : undefined };
  noteTime(catchUp, peer, ts);
  if (forgotten().has(peer, placed) || joinsEarlier(peer, placed)) return;
  if (!addWithinReason(peer, placed)) return;
  catchUp.added += 1;
  const isFirstRun = !start.lastId && !start.lastTs;
  const isNew = !isFirstRun && ts > (start.lastTs ?? 0) && !isBeforeStart && peer !== me;
  // To a line that broke without a goodbye the server may have sent it for nothing.
  if (isNew && !message.mine && wantsReceipt && stanzaId) void sendReceipt(peer, stanzaId);
  if (!isNew) return;
  const news = { peerJid: peer, message: placed, fromArchive: true, inserted: true, hasWaited };
  void onIncomingMessage(news).then(() => {
    if (!message.mine && isViewed(peer)) void tellRead(peer);
  });
}

/** The time of the last message that had come before this connection. */
function seenUpTo({ start, isBeforeStart }: CatchUp): number {
  return isBeforeStart ? 0 : (start.lastTs ?? 0);
}

/**
 * Two people who write in the same moment each see their own text first, until the archive tells the
 * order. What has waited keeps the time at which it was written, and what was sent twice its first place.
 */
function timeOfKnown(
  { me, lastTs }: CatchUp,
  peer: BareJid,
  known: ChatMessage,
  { message, archiveId }: ArchiveItem,
): number {
  const isSecond = (idInArchive(known, me) ?? archiveId) !== archiveId;
  if (isSecond || hasWaited(message)) return known.ts;
  return timeAfter(lastTs.get(peer) ?? 0, known.ts);
}

/** What the user wrote after a text, and the server doesn't have yet, stays behind that text. */
function keepBehind(peer: BareJid, { ts: before }: ChatMessage, ts: number, me: BareJid): void {
  const { messagesWith, replaceMessage } = useSession.getState();
  const isLater = (one: ChatMessage) => one.mine && one.ts > before && !idInArchive(one, me);
  let last = ts;
  for (const message of messagesWith(peer).filter(isLater)) {
    last = timeAfter(last, message.ts);
    replaceMessage(peer, message, withFields(message, { ts: last }));
  }
}

/** The archive has a message, and so has the server. */
function noteArchived(peer: BareJid, message: ChatMessage, ref: StanzaIdRef, ts: number): void {
  const stanzaIds = joinStanzaIds(message.stanzaIds, ref.id ? [ref] : []);
  const { receipt } = message;
  const isSent = receipt === 'sending' || receipt === 'failed';
  if (isSent) textOutbox().noteArrived(message.id);
  const changed = isSent
    ? { ...message, ts, stanzaIds, receipt: 'sent' as const, encrypted: true, sendError: undefined }
    : withFields(message, { ts, stanzaIds });
  if (changed !== message) useSession.getState().replaceMessage(peer, message, changed);
}

function noteTime({ lastTs }: CatchUp, peer: BareJid, ts: number): void {
  lastTs.set(peer, Math.max(lastTs.get(peer) ?? 0, ts));
}

function advance(catchUp: CatchUp, archiveId: string, ts = 0): void {
  if (catchUp.isFrozen) return;
  const { lastId, lastTs = 0 } = catchUp.point;
  catchUp.point = { lastId: archiveId || lastId, lastTs: Math.max(lastTs, ts) };
}

/**
 * Whether a text did not open that other keys may open: they can come from a backup. One that is
 * older than what a new device would ask for is given up.
 */
function mayOpenLater({ message, ts = 0 }: ArchiveItem): boolean {
  const hasText = encryptedElement(message)?.getChild('payload') !== undefined;
  // Anybody can name a message like one that is sent again, and nobody misses those.
  const isSilent = hasRecoveryStanzaId({ id: message.attrs.id, originId: originIdOf(message) });
  return hasText && !isSilent && serverNow() - ts < MAM_CATCHUP_DAYS * DAY_MS;
}

/**
 * What the server kept for a connection that never came back, or gave to the account's other devices alone,
 * is told by the archive alone.
 */
function isMissedNews({ message, ts = 0 }: ArchiveItem, { me, start }: CatchUp): boolean {
  const { kind } = message.getChild('control', CONTROL_NS)?.attrs ?? {};
  const isFromOther = bareJid(message.attrs.from ?? me) !== me;
  const isForMe = bareJid(message.attrs.to ?? me) === me;
  const isNews = (kind === 'call' && isFromOther) || (kind === 'devices' && isForMe);
  return isNews && ts > (start.lastTs || Number.POSITIVE_INFINITY);
}

function isOfLostDevice({ message }: ArchiveItem): boolean {
  return message.getChild('control', CONTROL_NS)?.attrs.kind === 'devices';
}

function isKnown(item: ArchiveItem, me: BareJid): boolean {
  return findKnown(peerOf(item, me), item.message, me, item.archiveId) !== undefined;
}

function peerOf({ message }: ArchiveItem, me: BareJid): BareJid {
  const from = bareJid(message.attrs.from ?? me);
  return from === me ? bareJid(message.attrs.to ?? me) : from;
}
