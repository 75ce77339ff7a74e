import { whileLoggedIn } from '../../chats/account';
import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { onMucDestroyed, onMucSelfGone } from '../../messaging/rooms/events';
import { isExpected } from '../../messaging/rooms/join';
import { type Absence, absenceFrom, isForGood } from '../../messaging/rooms/standing';
import { appLog } from '../../platform/log';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { getXmpp } from '../../session/runtime';
import { musicRoomManager } from '../session/manager';
import { loadRoomCatalog } from './catalog';
import { removeUnfinishedCabins } from './create-room';
import { forgetCabin } from './forget';
import { cabinName, knownCabins } from './names';
import { askForName } from './own-devices';
import { enterCabin } from './rooms';
import { useCabins, useWayIn } from './state';
import { turnAway } from './way-in';

let running: { guard: SessionGuard; end: Promise<void> } | null = null;

/** Learns which cabins there are and who is in them. Never fails. */
export function refresh(): Promise<void> {
  if (running?.guard.current()) return running.end;
  const guard = sessionGuard();
  const end = lookAround(guard).finally(() => {
    if (running?.guard === guard) running = null;
  });
  running = { guard, end };
  return end;
}

async function lookAround(guard: SessionGuard): Promise<void> {
  await loadRoomCatalog().catch((error) => appLog.warn('room', 'catalog read failed', error));
  if (!guard.current() || !getXmpp()) return;
  await Promise.all([removeUnfinishedCabins(), ...knownCabins().map(visit)]);
}

/** Enters a room, so that the list shows who is there. */
async function visit(room: BareJid): Promise<void> {
  // Nobody may be there to answer.
  void askForName(room).catch(() => {});
  await enterCabin(room).catch((error) => {
    appLog.info('room', 'cabin not entered', { room, error });
  });
}

/** Step: a room that doesn't know the user goes from the list, and the open cabin can't stay open. */
export async function noteClosed(room: BareJid, why: Absence): Promise<void> {
  appLog.info('room', 'cabin not entered', { room, why });
  // Whoever is on the way in hears of it there.
  if (useWayIn.getState().room === room) return;
  const { sameAccount } = sessionGuard();
  const isOpen = musicRoomManager.activeRoom === room;
  if (isForGood(why)) {
    if (isOpen) lose(room, why);
    else await forgetCabin(room);
  } else if (isOpen && why === 'password') {
    await musicRoomManager.close();
    if (sameAccount()) turnAway(room, why);
  }
}

whileLoggedIn(() => {
  let known = new Set(knownCabins());
  const visitNew = () => {
    const before = known;
    known = new Set(knownCabins());
    if (!getXmpp()) return;
    for (const room of known) if (!before.has(room)) void visit(room);
  };
  const stops = [
    useCabins.subscribe(visitNew),
    useSession.subscribe(({ contacts }, before) => {
      if (contacts !== before.contacts) visitNew();
    }),
    onMucDestroyed((room) => {
      if (isCabinJid(room)) lose(room, 'deleted');
    }),
    onMucSelfGone((room) => {
      if (isCabinJid(room)) void noteOutside(room);
    }),
  ];
  return () => {
    for (const stop of stops) stop();
    useWayIn.setState({ room: null });
  };
});

/** The room has put this device out, or another one of the user has left it for good. */
async function noteOutside(room: BareJid): Promise<void> {
  const guard = sessionGuard();
  const why = absenceFrom(room);
  if (why === 'kicked') {
    if (musicRoomManager.activeRoom !== room) return;
    await musicRoomManager.close();
    if (guard.sameAccount()) showToast(newsOf(room, why));
  } else if (why && isForGood(why)) {
    lose(room, why);
  } else if (why === 'away' && !(await isExpected(room)) && guard.current()) {
    await forgetCabin(room);
  }
}

function lose(room: BareJid, why: Absence): void {
  const news = newsOf(room, why);
  void forgetCabin(room);
  showToast(news);
}

function newsOf(room: BareJid, why: Absence): string {
  const name = cabinName(room);
  return why === 'deleted' ? `Каюту «${name}» удалили` : `Вас убрали из каюты «${name}»`;
}
