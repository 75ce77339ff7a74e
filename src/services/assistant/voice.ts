import { create } from 'zustand';
import type { AssistantPrefs } from '../../platform/assistant-prefs';
import { currentCall } from '../../platform/current-call';
import { type SpeakingMode, synthAssistantVoice } from './synth';

const SPEAKING_MS = 1_500;

export const ASSISTANT_TABS = ['ask', 'look', 'sound', 'character'] as const;
export type AssistantTab = (typeof ASSISTANT_TABS)[number];

interface AssistantPanelState {
  open: boolean;
  /** Stays the last one while the panel is closed. */
  tab: AssistantTab;
  speaking: boolean;
}

/** The one panel that every launcher opens. */
export const useAssistantPanel = create<AssistantPanelState>(() => ({
  open: false,
  tab: 'ask',
  speaking: false,
}));

let context: AudioContext | undefined;
let silence = () => {};
let timer: ReturnType<typeof setTimeout> | undefined;
/** Whoever still waits for the sound to wake gives up when something newer was said. */
let generation = 0;

/** One chirp in the user's voice of choice. false when there is none: it keeps quiet during calls. */
export async function speakAssistant(prefs: AssistantPrefs, mode: SpeakingMode): Promise<boolean> {
  if (!prefs.enabled || prefs.volume <= 0 || currentCall.isPresent()) return false;
  stopAssistantVoice();
  const own = generation;
  useAssistantPanel.setState({ speaking: true });
  timer = setTimeout(() => {
    useAssistantPanel.setState({ speaking: false });
    timer = setTimeout(rest, SPEAKING_MS);
  }, SPEAKING_MS);
  try {
    context ??= new AudioContext();
    // Never ends before the user has touched the page.
    await Promise.race([context.resume(), pause()]);
    if (own !== generation || context.state !== 'running') return false;
    silence = synthAssistantVoice(context, { ...prefs, volume: prefs.volume / 100, mode });
    return true;
  } catch {
    return false;
  }
}

export function stopAssistantVoice(): void {
  generation += 1;
  silence();
  silence = () => {};
  clearTimeout(timer);
  useAssistantPanel.setState({ speaking: false });
}

export function closeAssistant(): void {
  stopAssistantVoice();
  rest();
  useAssistantPanel.setState({ open: false });
}

/** Sound that waits costs the whole computer something. */
function rest(): void {
  void context?.suspend();
}

function pause(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, SPEAKING_MS));
}
