import { currentAccount } from '../../chats/account';
import { findContact } from '../../chats/contact-list';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { Contact, MucAffiliation } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { dropRoomRecipients } from '../../omemo/room-recipients';
import { appLog } from '../../platform/log';
import type { XmppClient } from '../../session/client';
import { sessionGuard } from '../../session/guard';
import { getXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { repeatMarker } from '../receiving/receipts';
import { markMucSendReady } from './standing';

const AFFILIATIONS: readonly MucAffiliation[] = ['owner', 'admin', 'member'];

interface Member {
  jid: string;
  nick?: string;
  affiliation: string;
}

/** How often the members of a room have changed, by room. */
const changes = new Map<string, number>();

/**
 * Reads who belongs to a room, present or not. Lists that the room keeps to itself leave the people
 * who are known. Fails without an answer: then nobody knows who would miss a message.
 */
export async function fetchMucRoster(room: BareJid): Promise<void> {
  const client = getXmpp();
  if (!client) return;
  const guard = sessionGuard();
  const countChanges = () => changes.get(room) ?? 0;
  let count: number;
  let lists: (Member[] | null)[];
  do {
    // A change between two of the lists could be in both of them, or in neither.
    count = countChanges();
    lists = await Promise.all(AFFILIATIONS.map((one) => requestMembers(client, room, one)));
    if (!guard.current()) return;
  } while (count !== countChanges());
  const read = lists.flatMap((list) => list ?? []);
  const refused = AFFILIATIONS.filter((_, at) => lists[at] === null);
  const kept = knownMembers(room).filter(
    (member) => refused.includes(member.affiliation) && !read.some(({ jid }) => jid === member.jid),
  );
  if (read.length > 0) changeMembers(room, [...read, ...kept]);
  markMucSendReady(room);
  repeatMarker(room);
  const members = useSession.getState().getMucMemberBareJids(room);
  omemoManager.noteRoomMembers(room, members).catch((error) => {
    appLog.warn('xmpp', 'devices of members not read', { room, error });
  });
  appLog.info('xmpp', 'muc roster', { room, members: read.length, refused });
}

/** Whether somebody can change who belongs to the room. A room that doesn't tell has an owner. */
export async function hasOwner(room: BareJid): Promise<boolean> {
  const client = getXmpp();
  const owners = client && (await requestMembers(client, room, 'owner').catch(() => null));
  return owners?.length !== 0;
}

/**
 * The own rights in a room; "" while nobody has told them.
 *
 * @public
 */
export function myMucAffiliation(room: BareJid): MucAffiliation | '' {
  return affiliationOf(room, currentAccount().jid);
}

/** Somebody's rights in a room; "" for whoever is no member, as far as is known. */
export function affiliationOf(room: BareJid, person: BareJid): MucAffiliation | '' {
  return knownMembers(room).find(({ jid }) => jid === person)?.affiliation ?? '';
}

/** Whether the account may invite people to the room, and take them out. */
export function mayChangeMembers({ mucMembers = [] }: Contact, own: BareJid): boolean {
  return mucMembers.some(({ jid, affiliation }) => jid === own && affiliation !== 'member');
}

/** Somebody became a member, got other rights or was removed. */
export function noteAffiliation(room: BareJid, item: XmlElement | undefined): void {
  const { jid: address, affiliation, nick } = item?.attrs ?? {};
  if (!address || !affiliation) return;
  const jid = bareJid(address);
  const members = knownMembers(room);
  const known = members.find((member) => member.jid === jid);
  const isMember = AFFILIATIONS.some((one) => one === affiliation);
  if (isMember ? known?.affiliation === affiliation : !known) return;
  changes.set(room, (changes.get(room) ?? 0) + 1);
  const others = members.filter((member) => member !== known);
  const changed = { jid, nick: known?.nick ?? nick, affiliation };
  changeMembers(room, isMember ? [...others, changed] : others);
  appLog.info('xmpp', 'muc member changed', { room, jid, affiliation });
}

/** null when the room doesn't show this list. */
async function requestMembers(
  client: XmppClient,
  to: string,
  affiliation: MucAffiliation,
): Promise<Member[] | null> {
  const query = xml('query', { xmlns: NS.MUC_ADMIN }, xml('item', { affiliation }));
  try {
    const answer = await client.iqCaller.request(
      xml('iq', { type: 'get', to, id: newStanzaId('ma') }, query),
    );
    const items = answer.getChild('query', NS.MUC_ADMIN)?.getChildren('item') ?? [];
    return items.flatMap(({ attrs }) => {
      const jid = bareJid(attrs.jid ?? '');
      return jid ? [{ jid, nick: attrs.nick, affiliation: attrs.affiliation ?? affiliation }] : [];
    });
  } catch (error) {
    if (!(error instanceof StanzaRefusal)) throw error;
    appLog.debug('xmpp', 'muc admin list', { room: to, affiliation, error });
    return null;
  }
}

/** Whoever is a member no more may be brought back by anybody, and the user has agreed to them before that. */
function changeMembers(room: BareJid, members: readonly Member[]): void {
  const before = knownMembers(room).map(({ jid }) => jid);
  const gone = before.filter((person) => members.every(({ jid }) => jid !== person));
  useSession.getState().setMucMembers(room, members);
  if (gone.length > 0) dropRoomRecipients(currentAccount().jid, room, gone);
}

function knownMembers(room: BareJid) {
  return findContact(useSession.getState().contacts, room)?.mucMembers ?? [];
}
