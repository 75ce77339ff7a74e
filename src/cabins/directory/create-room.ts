import { currentAccount } from '../../chats/account';
import { findContact } from '../../chats/contact-list';
import { NEUTRAL_CABIN_NAME } from '../../chats/conversation';
import { NS, newStanzaId, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { mucServiceHost } from '../../messaging/rooms/address';
import { upsertBookmark } from '../../messaging/rooms/bookmarks';
import { joinMuc } from '../../messaging/rooms/join';
import { absenceFrom, notInRoom } from '../../messaging/rooms/standing';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { submittedForm } from '../../session/data-form';
import { sessionGuard } from '../../session/guard';
import { requireXmpp } from '../../session/runtime';
import { missingPart } from '../../session/server-parts';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { rememberRoom } from './catalog';
import { isCabinPin } from './catalog-entries';
import { destroyMusicRoom } from './rooms';
import { unfinishedCabins } from './unfinished';

/**
 * Makes a room that nobody finds or enters without being asked in. Its name and its PIN stay on the
 * devices of its people.
 */
export async function createMusicRoom(
  name: string,
  pin?: string,
  { maxUsers }: { maxUsers?: number } = {},
): Promise<BareJid> {
  const title = name.trim();
  if (!title) throw new Failure('cabin_untitled');
  if (pin !== undefined && !isCabinPin(pin)) throw new Failure('cabin_pin_malformed');
  const guard = sessionGuard();
  const unfinished = unfinishedCabins();
  const room = bareJid(`music-${crypto.randomUUID()}@${mucServiceHost()}`);
  unfinished.begin(room);
  try {
    if (!(await joinMuc(room))) {
      throw (await missingPart('rooms')) ?? notInRoom(absenceFrom(room) ?? 'failed');
    }
    await closeToOthers(room, maxUsers);
    if (!guard.sameAccount()) throw new Failure('session_changed');
  } catch (error) {
    unfinished.giveUp(room);
    if (guard.sameAccount()) void removeUnfinishedCabins();
    throw error;
  }
  await rememberRoom(room, title, undefined, pin).catch((error) => {
    appLog.warn('room', 'catalog save failed', error);
  });
  unfinished.end(room);
  if (guard.sameAccount()) {
    await upsertBookmark(room, NEUTRAL_CABIN_NAME, true).catch((error) => {
      appLog.warn('room', 'bookmark failed', error);
    });
  }
  appLog.info('room', 'каюта создана', { jid: room, locked: pin !== undefined });
  return room;
}

/** Whatever can't be removed now is tried again with the next connection. */
export async function removeUnfinishedCabins(): Promise<void> {
  const { isCurrent } = currentAccount();
  const unfinished = unfinishedCabins();
  for (const room of unfinished.toRemove()) {
    const isGone = await destroyMusicRoom(room).then(
      () => true,
      (error) => {
        appLog.warn('room', 'unfinished cabin not removed', { room, error });
        return error instanceof StanzaRefusal && !error.isPassing;
      },
    );
    if (!isCurrent()) return;
    const { contacts, removeChatLocal } = useSession.getState();
    if (findContact(contacts, room)) removeChatLocal(room);
    if (isGone) unfinished.end(room);
  }
}

/** The people in it have to know whom they seal for, so it shows who stands behind each name. */
async function closeToOthers(room: BareJid, maxUsers: number | undefined): Promise<void> {
  const form = submittedForm(`${NS.MUC}#roomconfig`, {
    'muc#roomconfig_roomname': NEUTRAL_CABIN_NAME,
    'muc#roomconfig_persistentroom': '1',
    'muc#roomconfig_publicroom': '0',
    'muc#roomconfig_membersonly': '1',
    // Whoever belongs to a cabin may ask others in. Servers call that differently.
    'muc#roomconfig_allowinvites': '1',
    '{http://prosody.im/protocol/muc}roomconfig_allowmemberinvites': '1',
    'muc#roomconfig_maxusers': maxUsers?.toString(),
    'muc#roomconfig_passwordprotectedroom': '0',
    'muc#roomconfig_whois': 'anyone',
    'muc#roomconfig_changesubject': '0',
    'muc#roomconfig_enablearchiving': '0',
    'muc#roomconfig_mam': '0',
  });
  const query = xml('query', { xmlns: NS.MUC_OWNER }, form);
  try {
    await requireXmpp().iqCaller.request(
      xml('iq', { type: 'set', to: room, id: newStanzaId('mcfg') }, query),
    );
  } catch (error) {
    appLog.info('room', 'room config skipped', { room, error });
    throw new Failure('cabin_not_closed');
  }
}
