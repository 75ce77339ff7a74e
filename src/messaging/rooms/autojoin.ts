import { currentAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact, isRoom } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { NS, type XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid, jidDomain } from '../../common/jid';
import { appLog } from '../../platform/log';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import type { OnlineSession } from '../../session/plan';
import { getLocalJid, getXmpp } from '../../session/runtime';
import { isLikelyMucJid, mucServiceHost } from './address';
import { type RoomBookmark, readBookmarks, removeBookmark, upsertBookmark } from './bookmarks';
import { mucRoomExists } from './configuration';
import { deletedOffline } from './deleted-offline';
import { type JoinOptions, joinMuc } from './join';
import { compareNotedRooms } from './left-elsewhere';
import { takeMissed } from './missed';
import { isEntered, noteEntering, noteOutside, useRoomStandings } from './standing';

/** Enough to hide the way to the server, and few enough for a small one. */
const JOINS_AT_ONCE = 16;

const RETRY_MS = 30_000;

/** Online step: the account enters the rooms that it has noted, the open one first. */
export async function loadBookmarksAndJoin(session: OnlineSession): Promise<void> {
  const { client, guard } = session;
  const deleted = deletedOffline().take();
  for (const room of deleted) void removeBookmark(room);
  const { rooms: all, isComplete } = await readBookmarks(client);
  if (!guard.current()) return;
  const bookmarks = all.filter(({ jid }) => !deleted.includes(jid) && !isPerson(jid));
  listRooms(bookmarks);
  if (isComplete) compareNotedRooms(bookmarks.map(({ jid }) => jid));
  // Cabins are entered by those who go there, and a call may be on its way back already.
  const wanted = bookmarks.filter(
    ({ jid, autojoin }) => autojoin && !isCabinJid(jid) && !isEntered(jid),
  );
  noteEntering(wanted.map(({ jid }) => jid));
  useRoomStandings.setState({ isComplete });
  appLog.info('xmpp', 'комнаты из закладок', { total: all.length, autojoin: wanted.length });

  const next = inOrderOfUse(wanted).values();
  const joiners = Array.from({ length: JOINS_AT_ONCE }, async () => {
    for (const { jid, nick, password } of next) {
      if (!guard.current()) return;
      await enterRoom(jid, guard, { nick, password }).catch((error) => {
        appLog.warn('xmpp', 'autojoin failed', { room: jid, error });
      });
    }
  });
  await Promise.all(joiners);
  if (isComplete) return;
  setTimeout(() => {
    if (!guard.current()) return;
    loadBookmarksAndJoin(session).catch((error) => {
      appLog.warn('xmpp', 'bookmarks not loaded again', error);
    });
  }, RETRY_MS);
}

/**
 * Message route: a room was noted for the account, and this device enters it too. Another device of the
 * account has done it and says so, or the server has, and the room itself says it.
 */
export function takeNotedRoom(stanza: XmlElement): boolean {
  const { from = '' } = stanza.attrs;
  const room = stanza.getChild('x', NS.DIRECT_INVITATION)?.attrs.jid;
  // Where somebody invites, the room names them.
  const isPutIn =
    from === room && jidDomain(from) === mucServiceHost() && !stanza.getChild('x', NS.MUC_USER);
  if (!room || !(isPutIn || bareJid(from) === currentAccount().jid)) return false;
  const client = getXmpp();
  const jid = getLocalJid();
  if (client && jid && from !== jid) {
    loadBookmarksAndJoin({ client, jid, guard: sessionGuard() }).catch((error) => {
      appLog.warn('xmpp', 'noted room not entered', error);
    });
  }
  return true;
}

/** The user wants back into a room, and from now on at every login. */
export async function reenterRoom(room: BareJid): Promise<void> {
  if (!(await returnToRoom(room))) return;
  const name = findContact(useSession.getState().contacts, room)?.name ?? '';
  await upsertBookmark(room, name, true);
}

/** Enters a room again, and takes in what was said there meanwhile. */
export function returnToRoom(room: BareJid): Promise<boolean> {
  noteEntering([room]);
  return enterRoom(room, sessionGuard());
}

async function enterRoom(room: BareJid, guard: SessionGuard, options?: JoinOptions) {
  const [exists] = await Promise.all([mucRoomExists(room), takeMissed(room, guard)]);
  if (!guard.current()) return false;
  if (exists !== false) return joinMuc(room, options);
  // Entering it would make a new one, empty and perhaps open to strangers.
  noteOutside(room, 'deleted');
  return false;
}

/** A chat with somebody would become a group, in which others may write under their name. */
function isPerson(jid: BareJid): boolean {
  const contact = findContact(useSession.getState().contacts, jid);
  // Some programs put rooms on the list of people.
  const isListed = contact?.subscription !== undefined && !isRoom(contact);
  return jid === currentAccount().jid || (isListed && !isLikelyMucJid(jid));
}

/** Rooms that are on the list keep their names there. */
function listRooms(bookmarks: readonly RoomBookmark[]): void {
  const { contacts, setContacts } = useSession.getState();
  const { get } = useChatPrefs.getState();
  setContacts(
    bookmarks.map(({ jid, name, nick }) => {
      const kind = get(jid).kind ?? 'group';
      return { name, mucNick: nick, ...findContact(contacts, jid), jid, kind };
    }),
  );
}

function inOrderOfUse(bookmarks: readonly RoomBookmark[]): RoomBookmark[] {
  const { activeJid } = useSession.getState();
  const { get } = useChatPrefs.getState();
  const rank = ({ jid }: RoomBookmark) =>
    jid === activeJid ? Number.POSITIVE_INFINITY : (get(jid).lastTs ?? 0);
  return bookmarks.toSorted((a, b) => rank(b) - rank(a) || 0);
}
