import { findContact } from '../../chats/contact-list';
import { isInRoom } from '../../chats/live-rooms';
import { NS, newStanzaId, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatKind } from '../../chats/types';
import { type BareJid, jidLocal } from '../../common/jid';
import { appLog } from '../../platform/log';
import { runSteps } from '../../platform/steps';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { getXmpp, requireXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { loadChatHistory } from '../archive/history';
import { messagingPlan } from '../plan';
import { textOutbox } from '../sending/outbox';
import { nickFromJid } from './address';
import { deviceNick } from './device-nick';
import { enteredRooms } from './entered';
import { fetchMucRoster, hasOwner } from './members';
import { ownColor, ownNick, ownPresence, showInRoom } from './own-presence';
import {
  absenceFrom,
  isForGood,
  isOnlyForNow,
  noteEntering,
  noteOutside,
  notInRoom,
} from './standing';

const REGISTER_NS = 'jabber:iq:register';
const FIRST_MESSAGES = '40';
/** How many names are tried when others have taken the one before. */
const NICK_ATTEMPTS = 3;

export interface JoinOptions {
  nick?: string;
  password?: string;
  /** For a room that isn't on the list yet; a new one is called so everywhere. */
  name?: string;
  kind?: ChatKind;
}

const running = new Map<string, { guard: SessionGuard; join: Promise<boolean> }>();

/**
 * Enters a room. Whoever asks while that is under way gets the same answer: true once the account is
 * in and everybody is known who may read, false when the room doesn't let it in.
 */
export function joinMuc(room: BareJid, options: JoinOptions = {}): Promise<boolean> {
  const known = running.get(room);
  if (known?.guard.current()) return known.join;
  const guard = sessionGuard();
  const join = joinMucNow(room, options, guard).finally(() => {
    if (running.get(room)?.join === join) running.delete(room);
  });
  running.set(room, { guard, join });
  return join;
}

/**
 * Says goodbye to a room. Its bookmark stays.
 *
 * @public
 */
export async function leaveMuc(room: BareJid): Promise<void> {
  const client = getXmpp();
  if (!client) return;
  const goodbye = xml('presence', { to: `${room}/${ownNick(room)}`, type: 'unavailable' });
  await runSteps(messagingPlan.roomEnding, room);
  const absence = absenceFrom(room);
  // Whoever asks in this moment why the room is closed still hears that.
  if (!absence || !isForGood(absence)) noteOutside(room, 'away');
  await client.send(goodbye);
  appLog.info('xmpp', 'muc leave', { room });
}

/** Leaves a room and its list of members: what is written there later isn't for the account. */
export async function quitRoom(room: BareJid): Promise<void> {
  const absence = absenceFrom(room);
  await leaveMuc(room);
  // A room that was full may have a place tomorrow. Nor is there anything to give up for whoever is no
  // member, but somebody may be asking them back in this moment.
  if (absence && (isOnlyForNow(absence) || isForGood(absence))) return;
  // Where the server has put everybody in, nobody could let the account in again.
  if (!(await hasOwner(room))) return;
  const query = xml('query', { xmlns: REGISTER_NS }, xml('remove'));
  const iq = xml('iq', { type: 'set', to: room, id: newStanzaId('rleave') }, query);
  await getXmpp()
    ?.iqCaller.request(iq)
    .catch((error) => appLog.info('xmpp', 'still a member of the room', { room, error }));
}

/** Whether the room still expects the account, as far as it tells. */
export async function isExpected(room: BareJid): Promise<boolean> {
  const query = xml('query', { xmlns: REGISTER_NS });
  const iq = xml('iq', { type: 'get', to: room, id: newStanzaId('rask') }, query);
  try {
    await getXmpp()?.iqCaller.request(iq);
    return true;
  } catch (error) {
    return !(error instanceof StanzaRefusal && error.condition === 'registration-required');
  }
}

/** Shows the account and its colour to all rooms that it is in once more. */
export async function announceNickColor(): Promise<void> {
  const rooms = useSession.getState().contacts.filter(({ jid }) => isInRoom(jid));
  for (const { jid } of rooms) await showInRoom(jid).catch(() => {});
  appLog.info('xmpp', 'nick color announced', { color: ownColor() });
}

async function joinMucNow(
  room: BareJid,
  { nick: askedNick = nickFromJid(), password, ...entry }: JoinOptions,
  guard: SessionGuard,
): Promise<boolean> {
  requireXmpp();
  const nick = deviceNick(room) ?? askedNick;
  ensureContact(room, nick, entry);
  noteEntering([room]);
  // The room is asked only for what the device doesn't have.
  await loadChatHistory(room);
  try {
    let isIn = false;
    for (let attempt = 1; attempt <= NICK_ATTEMPTS && !isIn; attempt++) {
      if (attempt > 1) noteEntering([room]);
      isIn = await enter(room, attempt > 1 ? `${nick} ${attempt}` : nick, password, guard);
      if (absenceFrom(room) !== 'nick') break;
    }
    if (isIn) {
      enteredRooms().note(room);
      void textOutbox().flush();
    }
    return isIn;
  } catch (error) {
    if (guard.current()) noteOutside(room, 'failed');
    throw error;
  }
}

async function enter(
  room: BareJid,
  nick: string,
  password: string | undefined,
  guard: SessionGuard,
): Promise<boolean> {
  const client = requireXmpp();
  if (!guard.current()) throw notInRoom('failed');
  if (!isInRoom(room)) useSession.getState().resetMucLive(room);
  const since = mucHistorySinceIso(lastRoomMessageTs(room));
  const history = xml('history', since ? { since } : { maxstanzas: FIRST_MESSAGES });
  const details = xml('x', { xmlns: NS.MUC }, history, password && xml('password', null, password));
  appLog.info('xmpp', 'muc join', { room, nick });
  const presence = xml('presence', { to: `${room}/${nick}` }, details, ownPresence(room));
  await client.send(presence);
  // A room answers in order: with the lists of members it has also said whether it lets us in.
  await fetchMucRoster(room);
  if (!guard.current()) throw notInRoom('failed');
  return isInRoom(room);
}

function ensureContact(
  room: BareJid,
  mucNick: string,
  { name = jidLocal(room) || room, kind = 'group' }: Pick<JoinOptions, 'name' | 'kind'>,
): void {
  const { contacts, setContacts } = useSession.getState();
  const contact = findContact(contacts, room);
  setContacts([
    contact
      ? { ...contact, kind: contact.kind ?? kind, mucNick }
      : { jid: room, name, kind, mucNick },
  ]);
}

/** When the newest message was sent that the room itself has given; 0 without one. */
function lastRoomMessageTs(room: BareJid): number {
  const list = useSession.getState().messagesWith(room);
  // What still waits here may be younger than messages that the room has and this device hasn't.
  const isWaiting = (receipt?: string) => receipt === 'sending' || receipt === 'failed';
  return list.findLast(({ receipt, ts }) => !isWaiting(receipt) && Number.isFinite(ts))?.ts ?? 0;
}

/** From a little before a message on; null when there is none. */
function mucHistorySinceIso(ts: number): string | null {
  return Number.isFinite(ts) && ts > 0 ? new Date(Math.max(0, ts - 1000)).toISOString() : null;
}
