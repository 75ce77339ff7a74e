import type { AssistantPrefs } from '../../platform/assistant-prefs';
import { useSettings } from '../../platform/settings';
import { stopAssistantVoice } from './voice';

/** Changes how the assistant speaks, and gives its preferences as they are now. */
export function changeAssistant(change: Partial<AssistantPrefs>): AssistantPrefs {
  stopAssistantVoice();
  const { orv, patch } = useSettings.getState();
  const changed = { ...orv, ...change };
  patch({ orv: changed });
  return changed;
}
