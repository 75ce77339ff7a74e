import { perAccount, whileLoggedIn } from '../chats/account';
import { withEntry, withoutEntry } from '../chats/live-rooms';
import { serverNow } from '../chats/server-clock';
import type { BareJid } from '../common/jid';
import { type Sighting, usePeoplePins } from './state';

/** Whoever hasn't been heard of for longer may be anywhere. */
const PIN_LIVE_MS = 90_000;

export function isPinLive({ isSharing, ts }: Sighting, now = serverNow()): boolean {
  return isSharing && now - ts < PIN_LIVE_MS;
}

/** What each device of a person has said last. */
const devices = perAccount(() => new Map<BareJid, Map<string, Sighting>>());

whileLoggedIn(() => () => usePeoplePins.setState({ pins: new Map() }));

/**
 * A phone knows the place better than the computer at home, so the most exact device counts as long as
 * it is heard. Gives whether that is this one.
 */
export function noteSighting(device: string, sighting: Sighting): boolean {
  const { person } = sighting;
  const known = devices().get(person) ?? new Map<string, Sighting>();
  devices().set(person, known.set(device, sighting));
  return showBest(person) === sighting;
}

/** The device tells no more; others of the same person may. */
export function endSighting(person: BareJid, device: string): void {
  const known = devices().get(person);
  const last = known?.get(device);
  if (!known || !last) return;
  known.set(device, { ...last, isSharing: false });
  showBest(person);
}

function showBest(person: BareJid): Sighting | undefined {
  const known = [...(devices().get(person)?.values() ?? [])];
  const live = known.filter((sighting) => isPinLive(sighting));
  const [best] = (live.length > 0 ? live : known).toSorted(
    (a, b) => inexactness(a) - inexactness(b) || b.ts - a.ts,
  );
  const { pins } = usePeoplePins.getState();
  usePeoplePins.setState({
    pins: best ? withEntry(pins, person, best) : withoutEntry(pins, person),
  });
  return best;
}

const inexactness = ({ accuracy = Number.POSITIVE_INFINITY }: Sighting): number => accuracy;
