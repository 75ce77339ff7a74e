import { phonePlugin } from '../../bridge/mobile';
import type { IconName } from '../../visuals/icons';
import { createAndroidAudio } from './android-audio';
import { createPageAudio } from './page-audio';
import type { CallRoute } from './routes';
import { type CallAudio, type CallSink, useCallRoute } from './state';

/** Conversations between two people take the sound for themselves; rooms leave others theirs. */
export type CallAudioOwner = 'call' | 'room';

const ROUTE_ICONS = {
  bt: 'headphones-bt',
  wired: 'headphones-wire',
  ear: 'earpiece',
  speaker: 'speaker-loud',
} satisfies Record<CallRoute, IconName>;

const owners = new Set<CallAudioOwner>();
const sinks = new Set<CallSink>();
let audio: CallAudio | undefined;
/** One step after another: a start may still be under way when the call ends. */
let last = Promise.resolve();

export function startCallAudio(owner: CallAudioOwner): Promise<void> {
  const isFirst = owners.size === 0;
  owners.add(owner);
  return inOrder((output) => (isFirst ? output.start(isMixed()) : output.setMix?.(isMixed())));
}

/** The sound of the others goes on. */
export function stopCallAudio(owner: CallAudioOwner): Promise<void> {
  if (!owners.delete(owner)) return last;
  const isLast = owners.size === 0;
  return inOrder((output) => (isLast ? output.stop() : output.setMix?.(isMixed())));
}

/** What a tap on the button of the route does. */
export function cycleCallRoute(): Promise<void> {
  return inOrder((output) => output.tap());
}

/** Lets something be heard where calls are, wherever that is later; gives the end of that. */
export function registerCallSink(sink: CallSink): () => void {
  sinks.add(sink);
  void currentAudio().play(sink);
  return () => void sinks.delete(sink);
}

/** What the button of the route shows; null while there is only one way to hear the call. */
export function useCallRouteButton(): { icon: IconName; title: string } | null {
  const { route, headset, hasChoice } = useCallRoute();
  if (!hasChoice) return null;
  const icon = ROUTE_ICONS[route];
  if (route !== 'speaker') return { icon, title: 'Включить громкую связь' };
  return { icon, title: headset ? 'Звук в наушники' : 'Звук в ухо' };
}

function currentAudio(): CallAudio {
  const service = phonePlugin('CallAudio');
  audio ??= service ? createAndroidAudio(service) : createPageAudio(sinks);
  return audio;
}

const isMixed = (): boolean => !owners.has('call');

function inOrder(step: (output: CallAudio) => Promise<void> | undefined): Promise<void> {
  last = last.then(() => step(currentAudio())).catch(() => {});
  return last;
}
