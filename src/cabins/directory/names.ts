import { whileLoggedIn } from '../../chats/account';
import { isCabinJid, NEUTRAL_CABIN_NAME } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import { type BareJid, jidLocal } from '../../common/jid';
import { givenName } from '../../common/text';
import { findCabin } from './catalog-entries';
import { useCabins } from './state';
import { unfinishedCabins } from './unfinished';

const RANDOM_ID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/;

/** What people read for a cabin; the server is never asked. */
export function cabinName(room: BareJid): string {
  return findCabin(useCabins.getState().cabins, room)?.name || prettySlug(room);
}

/** The user's cabins: those that this device has a name for, and those that another one has noted. */
export function knownCabins(): readonly BareJid[] {
  const named = useCabins.getState().cabins.map(({ jid }) => jid);
  const { isUnderWay } = unfinishedCabins();
  const noted = useSession.getState().contacts.map(({ jid }) => jid);
  return [...new Set([...named, ...noted.filter((jid) => isCabinJid(jid) && !isUnderWay(jid))])];
}

/** What the address of a cabin without a name tells. */
function prettySlug(room: BareJid): string {
  const local = jidLocal(room).replace(/^music-/, '');
  if (RANDOM_ID.test(local)) return NEUTRAL_CABIN_NAME;
  const words = givenName(local.replace(/[-_]+/g, ' '));
  return words.slice(0, 1).toUpperCase() + words.slice(1) || NEUTRAL_CABIN_NAME;
}

/** The chat of a cabin is called like the cabin, whatever the server says of it. */
whileLoggedIn(() => {
  const nameChats = () => {
    const { contacts, setContactName } = useSession.getState();
    for (const { jid, name } of contacts) {
      if (isCabinJid(jid) && name !== cabinName(jid)) setContactName(jid, cabinName(jid));
    }
  };
  const stops = [
    useCabins.subscribe(nameChats),
    useSession.subscribe(({ contacts }, before) => {
      if (contacts !== before.contacts) nameChats();
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
});
