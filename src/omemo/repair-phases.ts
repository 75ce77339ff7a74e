import { create } from 'zustand';
import { bareJid } from '../common/jid';
import { ownValue } from '../common/record';

/** How far the repair of the sessions with a person is; "idle" when none of them was broken. */
export type RepairPhase = 'idle' | 'waiting' | 'busy' | 'ok' | 'failed';

/** By bare JID. */
const usePhases = create<Readonly<Record<string, RepairPhase>>>()(() => ({}));

export function showRepairPhase(jid: string, phase: RepairPhase): void {
  if (getRepairPhase(jid) !== phase) usePhases.setState({ [jid]: phase });
}

function getRepairPhase(jid: string): RepairPhase {
  return ownValue(usePhases.getState(), bareJid(jid)) ?? 'idle';
}
