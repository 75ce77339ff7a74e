import { currentAccount } from '../../chats/account';
import { isFuture } from '../../chats/server-clock';
import { type XmlElement, xml } from '../../chats/stanza';
import { type BareJid, bareJid } from '../../common/jid';
import { affiliationOf, myMucAffiliation } from '../../messaging/rooms/members';
import { appLog } from '../../platform/log';
import { type CabinTitle, takeNames } from './catalog';
import { titleOf } from './received-invites';
import { type Cabin, useCabins } from './state';

export const CABINS_NS = 'urn:orvanta:cabins:0';

/** What cabins have been called since they got their first names, for a sealed word to carry along. */
export function newNamesOf(cabins: readonly Cabin[]): XmlElement[] {
  return cabins
    .filter(({ namedAt }) => namedAt !== undefined)
    .map(({ jid, name, namedAt }) => xml('cabin', { xmlns: CABINS_NS, jid, name, at: namedAt }));
}

/** Those that the user may give to this person: of their own cabins, to which both belong. */
export function newNamesFor(person: BareJid): XmlElement[] {
  const isShared = ({ jid }: Cabin) =>
    myMucAffiliation(jid) === 'owner' && affiliationOf(jid, person) !== '';
  return newNamesOf(useCabins.getState().cabins.filter(isShared));
}

/** Takes the names beside a sealed word. Only its owner says what others read for a cabin. */
export async function takeNewNames(word: XmlElement, sender: BareJid): Promise<void> {
  const isOwn = sender === currentAccount().jid;
  const names = readNames(word)
    .filter(({ jid }) => isOwn || affiliationOf(jid, sender) === 'owner')
    .map((title) => ({ ...title, name: titleOf({ room: title.jid, name: title.name, sender }) }));
  if (names.length === 0) return;
  await takeNames(names).catch((error) => appLog.warn('room', 'new names not kept', error));
}

export function readNames(word: XmlElement): CabinTitle[] {
  return word.getChildren('cabin', CABINS_NS).flatMap(({ attrs }) => {
    const { jid = '', name = '', at } = attrs;
    const namedAt = Number(at);
    // Nothing would ever be newer.
    return namedAt > 0 && !isFuture(namedAt) ? [{ jid: bareJid(jid), name, namedAt }] : [];
  });
}
