import { currentAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { isCabinJid, NEUTRAL_CABIN_NAME } from '../../chats/conversation';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { type BareJid, bareJid, jidLocal } from '../../common/jid';
import { createQueues } from '../../common/queues';
import { appLog } from '../../platform/log';
import type { XmppClient } from '../../session/client';
import { getXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { nickFromJid } from './address';
import { deletedOffline } from './deleted-offline';
import { notedRooms } from './noted-rooms';

/** A room that the account has noted, for all its devices. */
export interface RoomBookmark {
  jid: BareJid;
  name: string;
  /** Enter it at every login. */
  autojoin: boolean;
  nick: string;
  password?: string;
}

/** All bookmarks are one stored record, so changes come one after the other. */
const changes = createQueues();

export function upsertBookmark(room: BareJid, name: string, autojoin: boolean): Promise<void> {
  return writeInTurn(room, name, autojoin, false);
}

/** Leaves a bookmark that is there as it is. */
export function addBookmarkIfMissing(
  room: BareJid,
  name: string,
  autojoin: boolean,
): Promise<void> {
  return writeInTurn(room, name, autojoin, true);
}

export function removeBookmark(room: BareJid): Promise<void> {
  const { note } = deletedOffline();
  return changes.run('bookmarks', async () => {
    const client = getXmpp();
    if (!client) {
      note(room);
      return;
    }
    try {
      const entries = await readStorage(client, 'bmg');
      const others = entries.filter((entry) => !isOf(entry, room));
      if (others.length < entries.length) await writeStorage(client, others);
    } catch (error) {
      appLog.warn('xmpp', 'bookmark remove failed', { room, error });
      if (!isFinal(error)) note(room);
    }
    const retract = xml(
      'retract',
      { node: NS.BOOKMARKS2, notify: 'true' },
      xml('item', { id: room }),
    );
    const pubsub = xml('pubsub', { xmlns: NS.PUBSUB }, retract);
    // Mostly there is none, and the server says so.
    const iq = xml('iq', { type: 'set', id: newStanzaId('bmr') }, pubsub);
    await client.iqCaller.request(iq).catch(() => {});
    tellOwnDevices(client, xml('left', { xmlns: NS.OWN_ROOMS, jid: room }));
    appLog.info('xmpp', 'bookmark removed', { room });
  });
}

/**
 * The bookmarks of both kinds that clients keep. Where a room has both, the newer kind counts.
 * `isComplete` is false when the server may have more of them but can't tell now.
 */
export async function readBookmarks(client: XmppClient) {
  let isComplete = true;
  const [stored, published] = await Promise.all([
    readStorage(client, 'bm').catch((error) => {
      appLog.warn('xmpp', 'bookmarks load failed (ok if unsupported)', error);
      isComplete &&= isFinal(error);
      return [];
    }),
    readPublished(client).catch((error) => {
      appLog.info('xmpp', 'новых закладок нет (это нормально)', error);
      isComplete &&= isFinal(error);
      return [];
    }),
  ]);
  appLog.info('xmpp', 'bookmarks', { stored: stored.length, published: published.length });
  const bookmarks = new Map<string, RoomBookmark>();
  for (const entry of stored) {
    if (isConference(entry)) add(readConference(entry, entry.attrs.jid ?? ''));
  }
  for (const item of published) {
    const entry = item.getChild('conference');
    if (entry) add(readConference(entry, item.attrs.id ?? ''));
  }
  return { rooms: [...bookmarks.values()], isComplete };

  function add(bookmark: Omit<RoomBookmark, 'nick'> & { nick?: string }): void {
    const { jid } = bookmark;
    const older = bookmarks.get(jid);
    const nick = bookmark.nick ?? older?.nick ?? nickFromJid();
    const password = bookmark.password ?? older?.password;
    if (jid) bookmarks.set(jid, { ...bookmark, nick, password });
  }
}

function readConference(entry: XmlElement, address: string) {
  const jid = bareJid(address);
  return {
    jid,
    name: entry.attrs.name || jidLocal(jid) || jid,
    autojoin: isAutojoin(entry),
    nick: entry.getChildText('nick') || undefined,
    password: entry.getChildText('password') || undefined,
  };
}

function writeInTurn(room: BareJid, name: string, autojoin: boolean, onlyIfMissing: boolean) {
  const { isCurrent } = currentAccount();
  const shownName = isCabinJid(room) ? NEUTRAL_CABIN_NAME : name;
  return changes.run('bookmarks', async () => {
    // Whoever has logged in meanwhile has rooms of their own.
    if (isCurrent()) await writeBookmark(room, shownName, autojoin, onlyIfMissing);
  });
}

async function writeBookmark(
  room: BareJid,
  name: string,
  autojoin: boolean,
  onlyIfMissing: boolean,
): Promise<void> {
  const client = getXmpp();
  if (!client) return;
  const nick = nickFromJid();
  const entries = await readStorage(client, 'bmg');
  const known = entries.find((entry) => isOf(entry, room));
  const isSame =
    (known?.attrs.name ?? '') === name &&
    known?.getChildText('nick') === nick &&
    isAutojoin(known) === autojoin;
  if (known && (onlyIfMissing || isSame)) return;
  // Passwords and whatever else other clients keep there are carried over.
  const extras = known?.getChildElements().filter((child) => child.getName() !== 'nick');
  const entry = xml(
    'conference',
    { ...known?.attrs, jid: room, name, autojoin: String(autojoin) },
    xml('nick', null, nick),
    extras,
  );
  await writeStorage(client, [...entries.filter((other) => other !== known), entry]);
  // Perhaps it had been left before, and put away.
  if (notedRooms().add(room)) useChatPrefs.getState().setArchived(room, false);
  appLog.info('xmpp', 'bookmark saved', { room, name });
  if (autojoin || !known)
    tellOwnDevices(client, xml('x', { xmlns: NS.DIRECT_INVITATION, jid: room }));
}

/**
 * The server tells nobody of these bookmarks, so the account writes to its own other devices. Into a
 * room it invites them.
 */
function tellOwnDevices(client: XmppClient, news: XmlElement): void {
  const message = { to: currentAccount().jid, id: newStanzaId('bmn') };
  const hint = xml('no-store', { xmlns: NS.HINTS });
  // Whoever doesn't hear of it reads the bookmarks at the next login.
  client.send(xml('message', message, news, hint)).catch(() => {});
}

/** Everything in the stored record, also what is no room. */
async function readStorage(client: XmppClient, idPrefix: string): Promise<XmlElement[]> {
  const query = xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS }));
  try {
    const answer = await client.iqCaller.request(
      xml('iq', { type: 'get', id: newStanzaId(idPrefix) }, query),
    );
    return answer.getChild('query')?.getChild('storage')?.getChildElements() ?? [];
  } catch (error) {
    if (isFinal(error) && error.condition === 'item-not-found') return [];
    throw error;
  }
}

async function writeStorage(client: XmppClient, entries: readonly XmlElement[]): Promise<void> {
  const storage = xml('storage', { xmlns: NS.BOOKMARKS }, entries);
  const query = xml('query', { xmlns: NS.PRIVATE }, storage);
  await client.iqCaller.request(xml('iq', { type: 'set', id: newStanzaId('bms') }, query));
}

async function readPublished(client: XmppClient): Promise<XmlElement[]> {
  const items = xml('items', { node: NS.BOOKMARKS2 });
  const pubsub = xml('pubsub', { xmlns: NS.PUBSUB }, items);
  const answer = await client.iqCaller.request(
    xml('iq', { type: 'get', id: newStanzaId('bm2') }, pubsub),
  );
  return answer.getChild('pubsub')?.getChild('items')?.getChildren('item') ?? [];
}

function isConference(entry: XmlElement): boolean {
  return entry.getName() === 'conference';
}

function isOf(entry: XmlElement, room: BareJid): boolean {
  return isConference(entry) && bareJid(entry.attrs.jid ?? '') === room;
}

/** Said by nobody, it is meant: why else would the room be noted? */
function isAutojoin(entry: XmlElement | undefined): boolean {
  const value = entry?.attrs.autojoin;
  return value !== 'false' && value !== '0';
}

/** The server has answered for good, and isn't merely out of reach or in trouble. */
function isFinal(error: unknown): error is StanzaRefusal {
  return error instanceof StanzaRefusal && !error.isPassing;
}
