import type { BareJid } from '../../common/jid';
import { ownValue, withoutKey } from '../../common/record';
import { type CabinPerson, normalizeCabinPeople } from '../../platform/setting-values';
import { useSettings } from '../../platform/settings';

const AS_THEY_ARE: CabinPerson = { volume: 1, muted: false };

/** How the user wants to hear somebody, in whatever cabin and from whatever device. */
export function voicePrefs(person: BareJid | null): CabinPerson {
  return ownValue(useSettings.getState().cabinPeople, person ?? '') ?? AS_THEY_ARE;
}

export function setVoicePrefs(person: BareJid, changes: Partial<CabinPerson>): void {
  const { cabinPeople, patch } = useSettings.getState();
  const prefs = { ...voicePrefs(person), ...changes };
  // Only the latest are kept, and this is the latest.
  const people = { ...withoutKey(cabinPeople, person), [person]: prefs };
  patch({ cabinPeople: normalizeCabinPeople(people) });
}
