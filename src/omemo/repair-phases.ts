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

export function useRepairPhase(jid: string): RepairPhase {
  return usePhases((phases) => ownValue(phases, bareJid(jid)) ?? 'idle');
}

/** Resolves when nothing is being repaired between the account and a person, or the time is over. */
export function whenRepaired(jid: string, limitMs: number): Promise<void> {
  const isOver = () => !['waiting', 'busy'].includes(getRepairPhase(jid));
  return new Promise((resolve) => {
    const end = () => {
      stop();
      clearTimeout(timer);
      resolve();
    };
    const timer = setTimeout(end, limitMs);
    const stop = usePhases.subscribe(() => isOver() && end());
    if (isOver()) end();
  });
}
