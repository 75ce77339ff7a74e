import { NS, newStanzaId, xml } from '../../chats/stanza';
import type { BareJid } from '../../common/jid';
import { mucRoomExists } from '../../messaging/rooms/configuration';
import { onMucCreated } from '../../messaging/rooms/events';
import { joinMuc, leaveMuc } from '../../messaging/rooms/join';
import { type Absence, absenceFrom, isMucSendReady } from '../../messaging/rooms/standing';
import { appLog } from '../../platform/log';
import { runSteps } from '../../platform/steps';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { requireXmpp } from '../../session/runtime';
import { cabinsPlan } from '../plan';
import { rememberRoom, roomPin } from './catalog';
import { cabinName, knownCabins } from './names';
import { useWayIn } from './state';
import { unfinishedCabins } from './unfinished';

export { isCabinPin } from './catalog-entries';

/** How many people a cabin's line names. */
const SHOWN_PEOPLE = 4;

type Answer = 'in' | Absence;

const running = new Map<BareJid, { guard: SessionGuard; answer: Promise<Answer> }>();

/**
 * Enters the room of a cabin. It hears the PIN only when it asks for one: this one, which is kept if
 * it is right, or the one that the user has. Whoever asks meanwhile gets the same answer.
 */
export async function enterCabin(room: BareJid, givenPin?: string): Promise<Answer> {
  const known = running.get(room);
  if (known?.guard.current() && !givenPin) return known.answer;
  if (isMucSendReady(room)) return 'in';
  if (unfinishedCabins().isUnderWay(room)) return 'unready';
  const guard = sessionGuard();
  const answer = enterNow(room, givenPin, guard).finally(() => {
    if (running.get(room)?.answer === answer) running.delete(room);
  });
  running.set(room, { guard, answer });
  const why = await answer;
  // Before whoever has asked: they would say the same once more.
  if (why !== 'in' && guard.current()) void runSteps(cabinsPlan.cabinClosed, room, why);
  return why;
}

async function enterNow(
  room: BareJid,
  givenPin: string | undefined,
  guard: SessionGuard,
): Promise<Answer> {
  const isListed = () => knownCabins().includes(room) || useWayIn.getState().room === room;
  const wasListed = isListed();
  if ((await mucRoomExists(room)) === false) return 'deleted';
  let isNew = false;
  const stopListening = onMucCreated((created) => {
    isNew ||= created === room;
  });
  const enter = async (password?: string) => {
    // Whoever logs in meanwhile has nothing to do with it, nor does a cabin that was just left.
    if (!guard.current() || (wasListed && !isListed())) return 'away';
    const isIn = await joinMuc(room, { password });
    return isIn ? 'in' : (absenceFrom(room) ?? 'failed');
  };
  try {
    const answer = await enter();
    if (answer !== 'password') return isNew ? await undoNewRoom(room) : answer;
    const pin = givenPin ?? (await roomPin(room));
    if (!pin) return answer;
    const second = await enter(pin);
    if (second === 'in' && givenPin) await rememberRoom(room, cabinName(room), undefined, givenPin);
    return second;
  } finally {
    stopListening();
  }
}

/** Deletes a cabin for everybody, of which this device isn't told any more. */
export async function destroyMusicRoom(room: BareJid, reason?: string): Promise<void> {
  const client = requireXmpp();
  await leaveMuc(room);
  const destroy = xml('destroy', null, reason && xml('reason', null, reason));
  const query = xml('query', { xmlns: NS.MUC_OWNER }, destroy);
  try {
    await client.iqCaller.request(
      xml('iq', { type: 'set', to: room, id: newStanzaId('mdel') }, query),
    );
  } catch (error) {
    // Another device may have been faster.
    if ((await mucRoomExists(room)) !== false) throw error;
  }
  appLog.info('room', 'каюта снесена на сервере', { jid: room });
}

/** Who is in the talk. */
export function memberPreview(names: readonly string[]): string {
  if (names.length === 0) return 'пусто';
  const others = names.length - SHOWN_PEOPLE;
  const shown = names.slice(0, SHOWN_PEOPLE).join(', ');
  return others > 0 ? `${shown} +${others}` : shown;
}

/** Who will see a cabin that is being made. */
export function cabinVisibilityText(names: readonly string[]): string {
  const people = names.map((name) => name.trim()).filter(Boolean);
  return people.length > 0 ? `Видят каюту: вы, ${people.join(', ')}` : 'Видят каюту: только вы';
}

export function cabinRowNote(row: { joining: boolean; here: boolean }): string | null {
  if (row.joining) return 'Подключаем…';
  return row.here ? 'вы здесь' : null;
}

/** The cabin was deleted a moment ago, and coming in has made an empty room of its name. */
async function undoNewRoom(room: BareJid): Promise<Absence> {
  await destroyMusicRoom(room).catch((error) => {
    appLog.warn('room', 'accidental room destroy failed', error);
  });
  return 'deleted';
}
