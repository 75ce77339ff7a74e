import { callController } from '../../calls/controller';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { isMucSendReady } from '../../messaging/rooms/standing';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { musicRoomManager } from '../session/manager';
import { useOpenCabin } from '../session/state';
import { inviteToRoom } from './access';
import { createMusicRoom } from './create-room';
import { cabinDirectory } from './directory';
import { forgetCabin } from './forget';
import { destroyMusicRoom } from './rooms';
import { type Cabin, useCabins } from './state';

/** What such cabins are called, so that one can be found again. */
const CALL_CABIN_NAME = 'Разговор';
const MAX_USERS = 10;

/**
 * Makes a cabin of the call between two, for them and one more, and asks both in. The call goes on
 * until the user goes there.
 */
export async function inviteIntoCallRoom(
  callId: string,
  peer: BareJid,
  person: BareJid,
): Promise<BareJid> {
  const guard = sessionGuard();
  const check = () => {
    if (!guard.current()) throw new Failure('session_changed');
    requireCall(callId);
  };
  check();
  // The peer hears of it only when the other one can come.
  const people = [person, peer];
  const known = useCabins.getState().cabins.find((cabin) => isOf(cabin, people));
  const room =
    known?.jid ?? (await createMusicRoom(CALL_CABIN_NAME, undefined, { maxUsers: MAX_USERS }));
  try {
    for (const one of people) {
      check();
      await inviteToRoom(room, known?.name ?? CALL_CABIN_NAME, one);
    }
    check();
  } catch (error) {
    // A cabin without the people it was made for is none.
    if (!known && guard.sameAccount()) {
      await destroyMusicRoom(room).then(
        () => forgetCabin(room),
        (failure) => appLog.warn('room', 'cabin of a call not removed', failure),
      );
    }
    throw error;
  }
  return room;
}

/**
 * The user is in the cabin before the call ends: whoever isn't let in goes on talking. false for them;
 * they have been told why.
 */
export async function moveCallIntoCabin(callId: string, room: BareJid): Promise<boolean> {
  requireCall(callId);
  await cabinDirectory.join(room);
  if (useOpenCabin.getState().cabin?.room !== room) return false;
  if (callController.current?.id === callId) await callController.hangup();
  await musicRoomManager.joinVoice();
  return true;
}

function requireCall(callId: string): void {
  const { id, state } = callController.current ?? {};
  if (id !== callId || state !== 'active') throw new Failure('call_over');
}

/**
 * Whether these people have it from an earlier call, whoever of them has made it. Any of them may have
 * brought others in since.
 */
function isOf({ jid, name, members }: Cabin, people: readonly BareJid[]): boolean {
  const inside = new Set([...members, ...useSession.getState().getMucMemberBareJids(jid)]);
  return (
    (name === CALL_CABIN_NAME || name.endsWith(` · ${CALL_CABIN_NAME}`)) &&
    isMucSendReady(jid) &&
    inside.size === people.length &&
    people.every((person) => inside.has(person))
  );
}
