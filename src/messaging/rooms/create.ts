/*
 * Turns a title into a room address, enters the first of two candidates that lets the account in,
 * and notes the room on the chat list and in the bookmarks. The title and the quotas are checked
 * before anything is sent. Joining also reports whether the room was made just now, and that
 * decides the rest: an existing room is asked for its own name, a new one gets the title as its
 * subject.
 */
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { newStanzaId, randomBase36, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { getXmpp } from '../../session/runtime';
import { missingPart } from '../../session/server-parts';
import { mucServiceHost } from './address';
import { upsertBookmark } from './bookmarks';
import { readRoomName } from './configuration';
import { onMucCreated } from './events';
import { joinMuc } from './join';
import { type Absence, absenceFrom, notInRoom } from './standing';

export const QUOTA_GROUPS = 3;
export const QUOTA_CHANNELS = 1;

/**
 * Limits only the part taken from the title; a prefix or random ending comes on top.
 */
const MAX_LOCAL_LENGTH = 40;

type RoomKind = 'group' | 'channel';

/** The rooms on the chat list, whoever made them. */
export function countMyCreatedRooms(contacts = useSession.getState().contacts) {
  const rooms = contacts.filter(({ jid }) => !isCabinJid(jid));
  return {
    groups: rooms.filter(({ kind }) => kind === 'group').length,
    channels: rooms.filter(({ kind }) => kind === 'channel').length,
  };
}

/**
 * Makes a room, or enters the one that has this name already, and notes it for all devices. Gives
 * its JID.
 */
export async function createMucRoom(name: string, kind: RoomKind = 'group'): Promise<BareJid> {
  const title = name.trim();
  if (!title) throw new Failure('room_untitled');
  const { groups, channels } = countMyCreatedRooms();
  // Counted before joining, so with one channel listed the next call stops here.
  if (kind === 'channel' && channels >= QUOTA_CHANNELS) {
    throw new Failure('too_many_channels', String(QUOTA_CHANNELS));
  }
  if (kind === 'group' && groups >= QUOTA_GROUPS) {
    throw new Failure('too_many_groups', String(QUOTA_GROUPS));
  }
  const { room, isNew } = await enterFirstFree(title, kind);
  if (!isNew) await readRoomName(room);
  // Read only now: joining has listed the room and readRoomName may have renamed it, so an earlier
  // snapshot would bring back the old name.
  const { contacts, setContacts } = useSession.getState();
  const contact = findContact(contacts, room);
  const shownName = contact?.name ?? title;
  setContacts([{ ...contact, jid: room, name: shownName, kind, mucRole: kind }]);
  if (kind === 'channel') useChatPrefs.getState().patch(room, { kind });
  if (isNew) await sendTitle(room, title);
  await upsertBookmark(room, shownName, true).catch((error) => {
    appLog.warn('xmpp', 'bookmark save failed', error);
  });
  return room;
}

/** Other people may have a room of that name, and no place in it for this account. */
async function enterFirstFree(name: string, kind: RoomKind) {
  const host = mucServiceHost();
  const local = localPartOf(name);
  // "Book Club!" gives book-club first, then book-club- with a random ending in case the first is
  // closed to this account.
  const rooms = [local, `${local}-${randomBase36(6)}`].map((part) => bareJid(`${part}@${host}`));
  for (const room of rooms) {
    // Has to be read before joinMuc, which puts the room on the list itself.
    const isListed = findContact(useSession.getState().contacts, room) !== undefined;
    let isNew = false;
    // Listens before joining, since the news of the creation can arrive while the join is still
    // under way.
    const stopListening = onMucCreated((created) => {
      isNew ||= created === room;
    });
    try {
      if (await joinMuc(room, { name, kind })) return { room, isNew };
    } finally {
      stopListening();
    }
    const why = absenceFrom(room) ?? 'failed';
    if (!isListed) useSession.getState().removeChatLocal(room);
    // These two end the search; any other reason, such as a missing password, leads on to the
    // second address.
    if (why === 'restricted' || why === 'failed') throw await explain(why);
  }
  throw await explain('failed');
}

async function explain(why: Absence): Promise<Failure> {
  return (await missingPart('rooms')) ?? notInRoom(why);
}

async function sendTitle(room: BareJid, title: string): Promise<void> {
  const message = { type: 'groupchat', to: room, id: newStanzaId('subj') };
  try {
    await getXmpp()?.send(xml('message', message, xml('subject', null, title)));
  } catch (error) {
    appLog.warn('xmpp', 'muc configure title failed', error);
  }
}

function localPartOf(title: string): string {
  // Lower case comes first, or capitals would turn into hyphens.
  const local = title
    .toLowerCase()
    .replace(/[^a-z0-9а-яё_-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, MAX_LOCAL_LENGTH);
  // Cabins alone have such addresses, and the chat list leaves them out.
  if (isCabinJid(`${local}@`)) return `chat-${local}`;
  // A title like "!!!" leaves nothing, so the current time stands in.
  return local || `room-${Date.now().toString(36)}`;
}
