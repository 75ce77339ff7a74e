import { create } from 'zustand';
import { perAccount, whileLoggedIn } from '../chats/account';
import { type BareJid, bareJid } from '../common/jid';
import { isRecord } from '../common/record';

const NICK_MAX = 24;

/**
 * What the user has decided about their place. It counts for their account: whoever logs in on the same
 * computer next shares nothing until they say so.
 */
interface GeoChoice {
  /** All people of the user see where this device is. */
  readonly isSharing: boolean;
  /** But for these. */
  readonly denied: readonly BareJid[];
  /** Of `GEO_ICONS`; empty until one is chosen. */
  readonly icon: string;
  /** What stands at the own pin; empty for the name of the account. */
  readonly nick: string;
}

const NOTHING: GeoChoice = { isSharing: false, denied: [], icon: '', nick: '' };

export const useGeoChoice = create<GeoChoice>()(() => NOTHING);

const stored = perAccount(({ record }) => record('orvanta.geo.choice.v1:', readChoice));

whileLoggedIn(() => {
  useGeoChoice.setState(stored().read());
  return () => useGeoChoice.setState(NOTHING);
});

export function setGeoSharing(isSharing: boolean): void {
  choose({ isSharing });
}

export function setGeoDenied(person: BareJid, isDenied: boolean): void {
  const others = useGeoChoice.getState().denied.filter((denied) => denied !== person);
  choose({ denied: isDenied ? [...others, person] : others });
}

export function setGeoIcon(icon: string): void {
  choose({ icon });
}

export function setGeoNick(text: string): void {
  choose({ nick: text.trim().slice(0, NICK_MAX) });
}

function choose(changes: Partial<GeoChoice>): void {
  useGeoChoice.setState(changes);
  stored().write(useGeoChoice.getState());
}

function readChoice(value: unknown): GeoChoice {
  if (!isRecord(value)) return NOTHING;
  const { isSharing, denied, icon, nick } = value;
  return {
    isSharing: isSharing === true,
    denied: Array.isArray(denied) ? denied.map((jid) => bareJid(String(jid))) : [],
    icon: typeof icon === 'string' ? icon : '',
    nick: typeof nick === 'string' ? nick : '',
  };
}
