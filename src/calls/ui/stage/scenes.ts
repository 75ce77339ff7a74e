import type { CallSession } from '../../types';
import type { CallQuality } from './quality';

/** What the figure in the window stands for; each has a shape of its own. */
export type CallScene =
  /** Ringing: a rope between two knots. */
  | 'tether'
  /** Connecting for the first time. */
  | 'winding'
  /** Talking: two bodies, and a link between them. */
  | 'saturn'
  /** Talking over a weak connection. */
  | 'nebula'
  /** Connecting once more. */
  | 'ripple'
  /** A talk that has come to its end. */
  | 'erosion'
  /** Nothing came of it, or nothing more. */
  | 'dust';

interface CallMoment extends Pick<CallSession, 'state' | 'iceState' | 'error'> {
  wasActive: boolean;
  quality: CallQuality;
}

export function sceneForCall({
  state,
  iceState,
  error,
  wasActive,
  quality,
}: CallMoment): CallScene {
  switch (state) {
    case 'proposing':
    case 'ringing':
      return 'tether';
    case 'connecting':
      return wasActive ? 'ripple' : 'winding';
    case 'active':
      if (iceState === 'disconnected' || iceState === 'checking') return 'ripple';
      return quality === 'poor' ? 'nebula' : 'saturn';
    case 'ended':
      return wasActive && !error ? 'erosion' : 'dust';
    case 'failed':
      return 'dust';
  }
}
