import { roomCallManager } from '../../calls/group/manager';
import { perAccount } from '../../chats/account';
import { liveRoom } from '../../chats/live-rooms';
import { personName } from '../../chats/sender-name';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { appLog } from '../../platform/log';
import { requireXmpp } from '../../session/runtime';
import { sendControl } from '../../signals/sealing';
import { musicRoomManager } from '../session/manager';

const CABIN_MOD_NS = 'urn:orvanta:cabin-mod:0';
/** Whoever asked all the time would keep somebody silent. */
const BETWEEN_MUTES_MS = 60_000;

/** When each person has switched the user's microphone off last. */
const lastMutes = perAccount(() => new Map<BareJid, number>());

/** Whether somebody with these rights may send others out of a cabin. */
export function isCabinModerator(affiliation: string): boolean {
  return affiliation === 'owner' || affiliation === 'admin';
}

/** Sends somebody out of the cabin, with all their devices. Whoever is a member may come back. */
export async function kickFromCabin(
  room: BareJid,
  nick: string,
  reason = 'Убрали из каюты',
): Promise<void> {
  const { iqCaller } = requireXmpp();
  const { occupants } = liveRoom(room);
  const person = occupants.get(nick);
  const others = [...occupants.keys()].filter((one) => person && occupants.get(one) === person);
  const removals = [...new Set([nick, ...others])].map((one) => {
    const item = xml('item', { nick: one, role: 'none' }, xml('reason', null, reason));
    const query = xml('query', { xmlns: NS.MUC_ADMIN }, item);
    return iqCaller.request(xml('iq', { type: 'set', to: room, id: newStanzaId('ck') }, query));
  });
  await Promise.all(removals);
}

/** Asks a device in the cabin to switch its microphone off. */
export function sendMuteRequest(room: BareJid, nick: string): Promise<void> {
  const request = xml('mute-request', { xmlns: CABIN_MOD_NS });
  return sendControl('moderation', `${room}/${nick}`, 'chat', request, {
    beside: [xml('x', { xmlns: NS.MUC_USER }), xml('no-store', { xmlns: NS.HINTS })],
  });
}

/** Takes such a request, one a minute from each person; the user can switch the microphone on again. */
export function takeMuteRequest({ attrs: { from = '', type } }: XmlElement): void {
  // Nobody silences the whole cabin at once.
  if (type !== 'chat') return;
  const [room, nick] = [bareJid(from), jidResource(from)];
  const isHeard = roomCallManager.activeRoom === room && roomCallManager.isMicOn();
  const { contacts, resolveMucOccupantJid } = useSession.getState();
  const person = resolveMucOccupantJid(room, nick);
  if (!person || !isHeard || musicRoomManager.activeRoom !== room) return;
  const now = performance.now();
  if (now - (lastMutes().get(person) ?? Number.NEGATIVE_INFINITY) < BETWEEN_MUTES_MS) return;
  lastMutes().set(person, now);
  musicRoomManager.setMicOn(false);
  appLog.info('room', '[mod] mic off on request', { nick });
  const name = personName(nick, person, contacts);
  showToast(`${name} просит тишины: ваш микрофон в каюте выключен`);
}
