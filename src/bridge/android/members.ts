import type { BridgeSubstitutes } from '../bridge';
import { omemoMembers } from './omemo';

/** What the Android shell keeps for the page; nothing in other builds. */
export function androidMembers(): BridgeSubstitutes {
  return { ...omemoMembers() };
}
