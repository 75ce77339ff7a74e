import { bareJid, jidDomain } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { readRoomRecipients, saveRoomRecipients } from '../../omemo/room-recipients';
import { appLog } from '../../platform/log';
import { storedText } from '../../platform/stored-text';
import { useChatPrefs } from '../../session/chat-prefs';
import { findContact } from '../../session/contact-list';
import { isCabinJid } from '../../session/conversation';
import { sessionGuard } from '../../session/guard';
import { getLocalJid, getXmpp } from '../../session/runtime';
import { NS, newStanzaId, type XmlElement, xml } from '../../session/stanza';
import { useSession } from '../../session/store';
import type { Contact } from '../../session/types';
import { getDelayStamp } from '../stanza-readers';
import { mucServiceHost } from './address';
import { addBookmarkIfMissing } from './bookmarks';
import { mucRoomExists } from './configuration';
import { joinMuc } from './join';
import { absenceFrom, whenRoomsAreKnown } from './standing';

const DIRECT_INVITATION_NS = 'jabber:x:conference';
const GOOD_FOR_MS = 7 * 24 * 3_600_000;
/** The clocks of this device and the server may be so far apart. */
const CLOCK_DIFFERENCE_MS = 5 * 60_000;

interface Invitation {
  room: string;
  /** Who invites, as a bare JID. */
  from: string;
}

/**
 * Makes a person a member, so that all messages are sealed for them from now on, and tells them.
 * Only owners and admins may; others fail with a text for the user.
 */
export async function inviteToRoom(room: string, person: string): Promise<void> {
  const jid = bareJid(room);
  const invitee = bareJid(person);
  const account = bareJid(getLocalJid() ?? '');
  const approved = readRoomRecipients(account, jid);
  // Before the room tells everybody, or the user would be asked about the person they invite.
  saveRoomRecipients(account, jid, [...approved, account, invitee]);
  try {
    await setMembership(jid, invitee, 'member');
  } catch (error) {
    saveRoomRecipients(account, jid, approved);
    throw error;
  }
  const invite = xml('invite', { to: invitee });
  const message = { to: jid, id: newStanzaId('inv') };
  await getXmpp()?.send(xml('message', message, xml('x', { xmlns: NS.MUC_USER }, invite)));
  appLog.info('room', 'приглашение отправлено', { room: jid, account: invitee });
}

/** Takes a person out of a room; whatever is written later isn't for them. */
export async function removeFromRoom(room: string, person: string): Promise<void> {
  const account = bareJid(getLocalJid() ?? '');
  await setMembership(bareJid(room), bareJid(person), 'none');
  const others = readRoomRecipients(account, room).filter((jid) => jid !== bareJid(person));
  saveRoomRecipients(account, room, others);
}

/** Whether the stanza is an invitation to a room. A good one is followed without asking. */
export function takeInvitation(
  stanza: XmlElement,
  { historyReplay, archiveTs }: { historyReplay?: boolean; archiveTs?: number },
): boolean {
  const invitation = readInvitation(stanza);
  if (!invitation) return false;
  if (!historyReplay) {
    acceptInvitation(invitation, archiveTs ?? getDelayStamp(stanza)).catch((error) => {
      appLog.warn('room', 'invitation not followed', error);
    });
  }
  return true;
}

/** An invitation that the room passes on, or one that its sender writes directly. */
function readInvitation(stanza: XmlElement): Invitation | null {
  const { from = '', type } = stanza.attrs;
  if (type === 'groupchat' || type === 'error') return null;
  const passedOn = stanza.getChild('x', NS.MUC_USER)?.getChild('invite')?.attrs.from;
  if (passedOn && !from.includes('/')) return { room: bareJid(from), from: bareJid(passedOn) };
  const direct = stanza.getChild('x', DIRECT_INVITATION_NS)?.attrs.jid;
  return direct ? { room: bareJid(direct), from: bareJid(from) } : null;
}

async function acceptInvitation({ room, from }: Invitation, sentAt?: number): Promise<void> {
  const { contacts, jid } = useSession.getState();
  const account = bareJid(jid ?? '');
  const host = findContact(contacts, from);
  const isTrusted =
    isFriend(host) && jidDomain(room) === mucServiceHost() && !isCabinJid(room) && from !== account;
  if (!isTrusted || !isNew(account, room, sentAt)) {
    appLog.info('room', 'invitation ignored', { room, from, isTrusted });
    return;
  }
  const guard = sessionGuard();
  await whenRoomsAreKnown();
  // An old invitation must not bring back a room that has vanished since.
  if ((await mucRoomExists(room)) === false) return;
  // A new device finds old invitations in the archive, and has the room from the bookmarks.
  if (!guard.sameAccount() || !absenceFrom(room)) return;
  noteAccepted(account, room);
  saveRoomRecipients(account, room, [...readRoomRecipients(account, room), account, from]);
  const isListed = findContact(useSession.getState().contacts, room) !== undefined;
  if (!(await joinMuc(room))) {
    // The user has left since, or was removed.
    if (!isListed) useSession.getState().removeChatLocal(room);
    return;
  }
  if (!guard.sameAccount()) return;
  const name = findContact(useSession.getState().contacts, room)?.name ?? '';
  const hostName = host && useChatPrefs.getState().displayName(host, jid);
  showToast(`${hostName} зовёт вас в «${name}». Чат уже в вашем списке.`);
  await addBookmarkIfMissing(room, name, true);
}

/** Strangers can't put anybody into a room. */
function isFriend(contact: Contact | undefined): boolean {
  return contact?.subscription === 'both' || contact?.subscription === 'to';
}

/** The archive repeats invitations, also to rooms that the user has left since. */
function isNew(account: string, room: string, sentAt: number | undefined): boolean {
  if (sentAt === undefined) return true;
  const accepted = Number(storedText.read(acceptedKey(account, room))) || 0;
  return Date.now() - sentAt < GOOD_FOR_MS && sentAt > accepted + CLOCK_DIFFERENCE_MS;
}

function noteAccepted(account: string, room: string): void {
  storedText.write(acceptedKey(account, room), String(Date.now()));
}

function acceptedKey(account: string, room: string): string {
  return `orvanta.room.invite:${account}:${room}`;
}

async function setMembership(
  room: string,
  person: string,
  affiliation: 'member' | 'none',
): Promise<void> {
  const client = getXmpp();
  if (!client) throw new Error('Нет сети');
  const query = xml('query', { xmlns: NS.MUC_ADMIN }, xml('item', { affiliation, jid: person }));
  try {
    await client.iqCaller.request(
      xml('iq', { type: 'set', to: room, id: newStanzaId('rmem') }, query),
    );
  } catch (error) {
    const condition = error instanceof Error && 'condition' in error && error.condition;
    if (condition !== 'forbidden' && condition !== 'not-allowed') throw error;
    throw new Error('Менять состав участников могут владелец и админы');
  }
}
