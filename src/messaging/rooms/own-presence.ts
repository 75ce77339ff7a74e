import { findContact } from '../../chats/contact-list';
import { type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import { requireXmpp } from '../../session/runtime';
import { normalizeNickColor } from '../../visuals/nick-colors';
import { messagingPlan } from '../plan';
import { nickFromJid } from './address';
import { NICK_COLOR_NS } from './presence';

/** The name that this device has in a room, or asks for. */
export function ownNick(room: BareJid): string {
  return findContact(useSession.getState().contacts, room)?.mucNick || nickFromJid();
}

export function ownColor(): string | null {
  return normalizeNickColor(useSettings.getState().nickColor);
}

/** What every own presence in a room carries, so that none takes back what another has said. */
export function ownPresence(room: BareJid): XmlElement[] {
  const value = ownColor();
  const color = value ? [xml('color', { xmlns: NICK_COLOR_NS, value })] : [];
  return [...color, ...messagingPlan.ownPresence.flatMap((add) => add(room))];
}

/** Shows the account to a room that it is in, perhaps by another name. */
export async function showInRoom(
  room: BareJid,
  nick = ownNick(room),
  more: readonly XmlElement[] = [],
): Promise<void> {
  const children = [...ownPresence(room), ...more];
  await requireXmpp().send(xml('presence', { to: `${room}/${nick}` }, children));
}
