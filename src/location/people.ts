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

/** Told to all people of somebody, or in a session alone. One of them may end before the other. */
type Audience = 'people' | 'session';

/** What each device of a person has said last. */
const devices = perAccount(
  () => new Map<BareJid, Map<string, Partial<Record<Audience, Sighting>>>>(),
);

whileLoggedIn(() => () => usePeoplePins.setState({ pins: new Map() }));

/**
 * A phone knows the place better than the computer at home, so the most exact device counts as long as
 * it is heard. Gives whether that is this one.
 */
export function noteSighting(device: string, sighting: Sighting, audience: Audience): boolean {
  const { person } = sighting;
  const known = devices().get(person) ?? new Map();
  devices().set(person, known.set(device, { ...known.get(device), [audience]: sighting }));
  return showBest(person) === sighting;
}

/** The device tells no more there; others of the same person may. */
export function endSighting(device: string, person: BareJid, audience: Audience): void {
  const known = devices().get(person);
  const said = known?.get(device);
  const last = said?.[audience];
  if (!known || !last) return;
  known.set(device, { ...said, [audience]: { ...last, isSharing: false } });
  showBest(person);
}

function showBest(person: BareJid): Sighting | undefined {
  const known = [...(devices().get(person)?.values() ?? [])].flatMap(
    (said) => liveFirst(Object.values(said)).toSorted((a, b) => b.ts - a.ts)[0] ?? [],
  );
  const [best] = liveFirst(known).toSorted(
    (a, b) => inexactness(a) - inexactness(b) || b.ts - a.ts,
  );
  const { pins } = usePeoplePins.getState();
  usePeoplePins.setState({
    pins: best ? withEntry(pins, person, best) : withoutEntry(pins, person),
  });
  return best;
}

/** Those that are over count only where there are no others. */
function liveFirst(sightings: readonly Sighting[]): readonly Sighting[] {
  const live = sightings.filter((sighting) => isPinLive(sighting));
  return live.length > 0 ? live : sightings;
}

const inexactness = ({ accuracy = Number.POSITIVE_INFINITY }: Sighting): number => accuracy;
