import { create } from 'zustand';
import {
  type CallRoute,
  type Headset,
  headsetOf,
  type NativeRoute,
  type RouteOptions,
  toCallRoute,
} from './routes';

declare global {
  interface AudioContext {
    /** Not everywhere, and unknown to the types that we have. */
    setSinkId(id: string): Promise<void>;
  }
}

export type CallSink = HTMLMediaElement | AudioContext;

export interface CallAudio {
  start(mix: boolean): Promise<void>;
  stop(): Promise<void>;
  /** To the loudspeaker, or back from it. */
  tap(): Promise<void>;
  /** Lets it be heard where the call is. */
  play(sink: CallSink): Promise<void>;
  /** Whether other sound goes on beside the call. */
  setMix?(mix: boolean): Promise<void>;
}

interface CallRouteState {
  route: CallRoute;
  /** What the sound could go to, or does. */
  headset: Headset | null;
  hasChoice: boolean;
}

export const useCallRoute = create<CallRouteState>(() => ({
  route: 'speaker',
  headset: null,
  hasChoice: false,
}));

export function showRoute(native: NativeRoute, options: RouteOptions): void {
  const route = toCallRoute(native);
  useCallRoute.setState({
    route,
    headset: headsetOf(route, options),
    hasChoice: options.available.length > 1,
  });
}
