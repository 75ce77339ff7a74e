import { findContact } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { appLog } from '../../platform/log';
import { submittedForm } from '../../session/data-form';
import { getXmpp, requireXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';

/**
 * What messages for everybody need: a room that outlives the evening, that shows who is behind a
 * nick, and that tells its members who the others are, present or not.
 */
const NEEDED = {
  'muc#roomconfig_persistentroom': '1',
  'muc#roomconfig_whois': 'anyone',
  'muc#roomconfig_membersonly': '1',
};

/**
 * A new room is closed to all others until its owner has configured it. Where the server refuses
 * what is needed, it keeps its defaults: the room works without this too, only not as well.
 */
export async function configureNewRoom(room: BareJid): Promise<void> {
  const name = findContact(useSession.getState().contacts, room)?.name ?? '';
  const wanted = submittedForm(`${NS.MUC}#roomconfig`, {
    ...NEEDED,
    'muc#roomconfig_roomname': name,
  });
  const defaults = xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' });
  for (const form of [wanted, defaults]) {
    try {
      await configure(room, form);
      return;
    } catch (error) {
      appLog.warn('xmpp', 'muc not configured', { room, error });
    }
  }
}

/** false when there is no such room; null when nobody can tell. The answer brings its name too. */
export async function mucRoomExists(room: BareJid): Promise<boolean | null> {
  if (!getXmpp()) return null;
  try {
    await takeRoomName(room);
    return true;
  } catch (error) {
    return mucRoomIsGone(error) ? false : null;
  }
}

/** What a room calls itself, on the list or not; null when there is no such room. */
export async function fetchRoomName(room: BareJid): Promise<string | null> {
  try {
    return await askRoomName(room);
  } catch (error) {
    return mucRoomIsGone(error) ? null : '';
  }
}

/** A room on the list gets the name that it has in all clients; without an answer it keeps its own. */
export async function readRoomName(room: BareJid): Promise<void> {
  await mucRoomExists(room);
}

async function takeRoomName(room: BareJid): Promise<void> {
  const name = await askRoomName(room);
  // To the server all cabins have the same one.
  if (!isCabinJid(room)) useSession.getState().setRoomName(room, name);
}

async function askRoomName(room: BareJid): Promise<string> {
  const query = xml('query', { xmlns: NS.DISCO_INFO });
  const answer = await request(
    xml('iq', { type: 'get', to: room, id: newStanzaId('rinf') }, query),
  );
  const identity = answer.getChild('query', NS.DISCO_INFO)?.getChild('identity');
  return identity?.attrs.name ?? '';
}

function mucRoomIsGone(error: unknown): boolean {
  return error instanceof StanzaRefusal && ['item-not-found', 'gone'].includes(error.condition);
}

async function configure(room: BareJid, form: XmlElement): Promise<void> {
  const query = xml('query', { xmlns: NS.MUC_OWNER }, form);
  await request(xml('iq', { type: 'set', to: room, id: newStanzaId('mcfg') }, query));
}

async function request(iq: XmlElement): Promise<XmlElement> {
  return requireXmpp().iqCaller.request(iq);
}
