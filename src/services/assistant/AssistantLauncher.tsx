import { useSettings } from '../../platform/settings';
import { AssistantRobot } from './AssistantRobot';
import { closeAssistant, speakAssistant, useAssistantPanel } from './voice';
import './AssistantLauncher.css';

/** Opens and closes the assistant: "hero" on the passport, "chrome" in the title bar. */
export function AssistantLauncher({ variant }: { variant: 'hero' | 'chrome' }) {
  const { open, speaking } = useAssistantPanel();
  function press(): void {
    if (open) {
      closeAssistant();
      return;
    }
    useAssistantPanel.setState({ open: true });
    void speakAssistant(useSettings.getState().orv, 'hello');
  }
  return (
    <button
      type="button"
      className={`assistant-launcher ${variant}`}
      title="ОРВ · помощь, вид, звук"
      aria-label="ОРВ – помощник, вид и звук"
      aria-expanded={open}
      onClick={press}
    >
      <AssistantRobot speaking={speaking} />
      {variant === 'hero' && 'ОРВ'}
    </button>
  );
}
