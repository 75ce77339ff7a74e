import { create } from 'zustand';
import type { BareJid } from '../common/jid';
import { ownValue } from '../common/record';

/** How far the repair of the sessions with a person is; "idle" when none of them was broken. */
export type RepairPhase = 'idle' | 'waiting' | 'busy' | 'ok' | 'failed';

/** By bare JID. */
const usePhases = create<Readonly<Record<string, RepairPhase>>>()(() => ({}));

export function showRepairPhase(jid: BareJid, phase: RepairPhase): void {
  if (getRepairPhase(jid) !== phase) usePhases.setState({ [jid]: phase });
}

function getRepairPhase(jid: BareJid): RepairPhase {
  return ownValue(usePhases.getState(), jid) ?? 'idle';
}

export function useRepairPhase(jid: BareJid): RepairPhase {
  return usePhases((phases) => ownValue(phases, jid) ?? 'idle');
}

/** Resolves when nothing is being repaired between the account and a person, or the time is over. */
export function whenRepaired(jid: BareJid, limitMs: number): Promise<void> {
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
