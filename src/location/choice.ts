import { create } from 'zustand';
import { perAccount, whileLoggedIn } from '../chats/account';
import { useSession } from '../chats/store';
import { type BareJid, bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { isFriend } from './friends';
import { GEO_NICK_MAX } from './state';

/**
 * What the user has decided about their place. It counts for their account: whoever logs in on the same
 * computer next shares nothing until they say so.
 */
interface GeoChoice {
  /** All people of the user see where this device is. */
  readonly isSharing: boolean;
  /** But for these. */
  readonly denied: readonly BareJid[];
  /**
   * Who was on the list when the user began to share, or was allowed since. A server can put anybody
   * there.
   */
  readonly known: readonly BareJid[];
  /** Of `GEO_ICONS`; empty until one is chosen. */
  readonly icon: string;
  /** What stands at the own pin; empty for the name of the account. */
  readonly nick: string;
}

const NOTHING: GeoChoice = { isSharing: false, denied: [], known: [], icon: '', nick: '' };

export const useGeoChoice = create<GeoChoice>()(() => NOTHING);

const stored = perAccount(({ record }) => record('orvanta.geo.choice.v1:', readChoice));

whileLoggedIn(() => {
  useGeoChoice.setState(stored().read());
  return () => useGeoChoice.setState(NOTHING);
});

export function setGeoSharing(isSharing: boolean): void {
  const friends = useSession.getState().contacts.filter(isFriend);
  choose({ isSharing, known: isSharing ? friends.map(({ jid }) => jid) : [] });
}

/** Whether somebody sees the user, or will once they share their place. */
export function isGeoAllowed(person: BareJid): boolean {
  const { isSharing, denied, known } = useGeoChoice.getState();
  return !denied.includes(person) && (!isSharing || known.includes(person));
}

export function setGeoDenied(person: BareJid, isDenied: boolean): void {
  const { denied, known } = useGeoChoice.getState();
  const others = denied.filter((one) => one !== person);
  if (isDenied) choose({ denied: [...others, person] });
  else choose({ denied: others, known: [...new Set([...known, person])] });
}

/**
 * Step: they see the user neither through a cabin, nor when they come back to the list, where the server could
 * put them, too. That needs another tick.
 */
export function forgetGeoFriend(person: BareJid): void {
  setGeoDenied(person, true);
}

export function setGeoIcon(icon: string): void {
  choose({ icon });
}

export function setGeoNick(text: string): void {
  choose({ nick: text.trim().slice(0, GEO_NICK_MAX) });
}

function choose(changes: Partial<GeoChoice>): void {
  useGeoChoice.setState(changes);
  stored().write(useGeoChoice.getState());
}

function readChoice(value: unknown): GeoChoice {
  if (!isRecord(value)) return NOTHING;
  const { isSharing, denied, known, icon, nick } = value;
  const people = (list: unknown) =>
    Array.isArray(list) ? list.map((jid) => bareJid(String(jid))) : [];
  return {
    isSharing: isSharing === true,
    denied: people(denied),
    known: people(known),
    icon: typeof icon === 'string' ? icon : '',
    nick: typeof nick === 'string' ? nick : '',
  };
}
