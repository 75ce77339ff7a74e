import { create } from 'zustand';
import {
  type CallRoute,
  type Headset,
  headsetOf,
  type NativeRoute,
  type RouteOptions,
  toCallRoute,
} from './routes';

export interface CallAudio {
  start(mix: boolean): Promise<void>;
  stop(): Promise<void>;
  /** To the loudspeaker, or back from it. */
  tap(): Promise<void>;
  /** Lets an element be heard where the call is. */
  play(sink: HTMLMediaElement): Promise<void>;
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
