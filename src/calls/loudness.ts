import { useSettings } from '../platform/settings';
import { callController } from './controller';

/** It can still be heard, and drowns no word. */
export const BESIDE_A_CALL = 0.2;

/** A call between two has the user's voice, or is about to. */
export function isInPrivateCall(): boolean {
  const { state, direction } = callController.current ?? {};
  const isOut = direction === 'outgoing' && (state === 'proposing' || state === 'ringing');
  return state === 'connecting' || state === 'active' || isOut;
}

/** What is left of the volume of whatever sounds beside a call between two. */
export function shareBeside(): number {
  return isInPrivateCall() ? BESIDE_A_CALL : 1;
}

/** From 0 to 1, for groups, cabins and their music. */
export function loudnessBeside(setting: 'callVolume' | 'musicVolume'): number {
  return (useSettings.getState()[setting] / 100) * shareBeside();
}

/** Calls back whenever that may have changed; gives the end of it. */
export function onLoudnessBeside(listener: () => void): () => void {
  const stops = [useSettings.subscribe(listener), callController.on(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}
