import { chatName } from '../../chats/chat-name';
import type { BareJid } from '../../common/jid';
import { askFirst } from '../../kit/question';
import { removeToast, showToast } from '../../kit/toast';
import { leaveMuc } from '../../messaging/rooms/join';
import { myMucAffiliation } from '../../messaging/rooms/members';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';
import { sessionGuard } from '../../session/guard';
import { musicRoomManager } from '../session/manager';
import { inviteToRoom } from './access';
import { roomPin } from './catalog';
import { createMusicRoom } from './create-room';
import { forgetCabin } from './forget';
import { cabinName } from './names';
import { destroyMusicRoom } from './rooms';
import { destroyCabinAsHead, useSpaceHead } from './space-head';
import { refresh } from './upkeep';
import { comeIn } from './way-in';

/** What the user does with their cabins. Whatever fails is thrown, with words for them. */
export const cabinDirectory = { refresh, create, invite, join, leave, quit, remove };

interface NewCabin {
  /** Only a server that asks for a password needs one: whoever was invited comes in without it. */
  pin?: string;
  /** Who is asked in. */
  see: readonly BareJid[];
}

/** Makes a cabin and opens it. null when somebody else has logged in meanwhile. */
async function create(name: string, { pin, see }: NewCabin): Promise<BareJid | null> {
  const { current, sameAccount } = sessionGuard();
  try {
    const room = await createMusicRoom(name, pin);
    const missing: BareJid[] = [];
    for (const person of new Set(see)) {
      if (!sameAccount()) return null;
      await inviteToRoom(room, name, person, pin).catch((error) => {
        appLog.warn('room', 'not invited to the new cabin', { room, person, error });
        missing.push(person);
      });
    }
    if (!sameAccount()) return null;
    if (missing.length > 0) tellWhoIsMissing(room, missing, current());
    // Without a line the cabin stands all the same, and waits on the list.
    if (current()) musicRoomManager.open(room);
    return room;
  } catch (error) {
    if (sameAccount()) throw error;
    return null;
  }
}

async function invite(room: BareJid, person: BareJid): Promise<void> {
  await inviteToRoom(room, cabinName(room), person, await roomPin(room));
  // Who else is missing, the list of those with access shows.
  removeToast(missingIn(room));
}

/** Opens a cabin, or begins to talk in the open one. false when it doesn't come to that. */
async function join(room: BareJid): Promise<boolean> {
  if (musicRoomManager.activeRoom !== room) return comeIn(room);
  const question = musicRoomManager.joinVoiceQuestion();
  if (question && !(await askFirst(question, 'Войти'))) return false;
  await musicRoomManager.joinVoice({ listenOnly: useSettings.getState().cabinListenOnly });
  return true;
}

async function leave(): Promise<void> {
  await musicRoomManager.close();
}

/** Takes a cabin that somebody else has made from the user's list, on all their devices. */
async function quit(room: BareJid): Promise<void> {
  const { sameAccount } = sessionGuard();
  const question = `Убрать каюту «${cabinName(room)}» из своего списка?\nВернуться можно, когда вас позовут снова.`;
  if ((await askFirst(question, 'Убрать')) && sameAccount()) await forgetCabin(room);
}

/** Deletes a cabin for everybody. false when the user doesn't want it after all. */
async function remove(room: BareJid): Promise<boolean> {
  const { sameAccount } = sessionGuard();
  const isOwner = myMucAffiliation(room) === 'owner';
  if (!isOwner && !useSpaceHead.getState().isActive) throw new Failure('cabin_not_yours');
  const question = `Удалить каюту «${cabinName(room)}» у всех? Вернуть нельзя.`;
  if (!(await askFirst(question, 'Удалить')) || !sameAccount()) return false;
  if (musicRoomManager.activeRoom === room) await musicRoomManager.close();
  try {
    if (!sameAccount()) return false;
    if (isOwner) {
      await destroyMusicRoom(room, 'Каюту удалил создатель');
    } else {
      // Or the room would tell the user what they are doing.
      await leaveMuc(room);
      await destroyCabinAsHead(room);
    }
  } catch (error) {
    if (!sameAccount()) return false;
    appLog.warn('room', 'cabin delete failed', { room, error });
    void refresh();
    // What the head of the space did wrong, they can put right.
    throw isOwner || !(error instanceof Failure) ? new Failure('cabin_not_deleted') : error;
  }
  if (!sameAccount()) return false;
  await forgetCabin(room);
  if (sameAccount()) showToast('Каюта удалена');
  return true;
}

const missingIn = (room: BareJid) => `missing ${room}`;

function tellWhoIsMissing(room: BareJid, people: readonly BareJid[], isOnline: boolean): void {
  const names = people.map(chatName).join(', ');
  const when = isOnline ? 'там войдут в Orvanta' : 'вернётся связь';
  const text = `Каюта готова, но приглашение пока не дошло: ${names}. Позовите ещё раз, когда ${when}.`;
  showToast(text, { sticky: true, topic: missingIn(room) });
}
