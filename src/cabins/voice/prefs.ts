import { create } from 'zustand';
import { withEntry } from '../../chats/live-rooms';
import type { BareJid } from '../../common/jid';
import { ownValue, withoutKey } from '../../common/record';
import { type CabinPerson, normalizeCabinPeople } from '../../platform/setting-values';
import { useSettings } from '../../platform/settings';

const AS_THEY_ARE: CabinPerson = { volume: 1, muted: false };

/** For people whose address the room hides. They are known by their nick, for as long as the visit lasts. */
export const useGuestVoices = create<{ byNick: ReadonlyMap<string, CabinPerson> }>()(() => ({
  byNick: new Map(),
}));

/** How the user wants to hear somebody, in whatever cabin and from whatever device. */
export function voicePrefs(person: BareJid | null, nick: string): CabinPerson {
  const known = person
    ? ownValue(useSettings.getState().cabinPeople, person)
    : useGuestVoices.getState().byNick.get(nick);
  return known ?? AS_THEY_ARE;
}

export function setGuestVoice(nick: string, changes: Partial<CabinPerson>): void {
  const { byNick } = useGuestVoices.getState();
  const prefs = { ...voicePrefs(null, nick), ...changes };
  useGuestVoices.setState({ byNick: withEntry(byNick, nick, prefs) });
}

export function forgetGuestVoices(): void {
  useGuestVoices.setState({ byNick: new Map() });
}

export function setVoicePrefs(person: BareJid, changes: Partial<CabinPerson>): void {
  const { cabinPeople, patch } = useSettings.getState();
  const prefs = { ...voicePrefs(person, ''), ...changes };
  // Only the latest are kept, and this is the latest.
  const people = { ...withoutKey(cabinPeople, person), [person]: prefs };
  patch({ cabinPeople: normalizeCabinPeople(people) });
}
