import { type KeyboardEvent, useEffect, useId, useRef } from 'react';
import { CloseButton } from '../../kit/IconButton';
import { useBorrowedFocus, useEscape } from '../../kit/overlay';
import { AssistantRobot } from '../../services/assistant/AssistantRobot';
import {
  ASSISTANT_TABS,
  type AssistantTab,
  closeAssistant,
  stopAssistantVoice,
  useAssistantPanel,
} from '../../services/assistant/voice';
import { LookControls } from '../settings/LookControls';
import { AskTab } from './AskTab';
import { CharacterTab } from './CharacterTab';
import { SoundTab } from './SoundTab';
import './AssistantPanel.css';

const TAB_NAMES = {
  ask: 'Спросить',
  look: 'Вид',
  sound: 'Звук',
  character: 'Характер',
} satisfies Record<AssistantTab, string>;

const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowLeft: -1 };

export function AssistantPanel() {
  const isOpen = useAssistantPanel((panel) => panel.open);
  return isOpen && <OpenPanel />;
}

function OpenPanel() {
  const { tab, speaking } = useAssistantPanel();
  const panelRef = useRef<HTMLElement>(null);
  const headingId = useId();
  useEscape(closeAssistant);
  useBorrowedFocus(panelRef, (panel) => panel.focus());
  useEffect(() => {
    const hide = () => document.hidden && stopAssistantVoice();
    document.addEventListener('visibilitychange', hide);
    return () => document.removeEventListener('visibilitychange', hide);
  }, []);

  function walk(event: KeyboardEvent<HTMLElement>): void {
    const step = STEPS[event.key];
    if (!step) return;
    const count = ASSISTANT_TABS.length;
    const next = (ASSISTANT_TABS.indexOf(tab) + step + count) % count;
    useAssistantPanel.setState({ tab: ASSISTANT_TABS[next] });
    (event.currentTarget.children[next] as HTMLElement).focus();
  }

  return (
    <section
      ref={panelRef}
      className="assistant"
      role="dialog"
      aria-labelledby={headingId}
      tabIndex={-1}
    >
      <header>
        <span className="assistant-face">
          <AssistantRobot speaking={speaking} />
        </span>
        <div>
          <p>Ваш маленький орванта</p>
          <h2 id={headingId}>ОРВ</h2>
        </div>
        <CloseButton title="Закрыть ОРВ" onClick={closeAssistant} />
      </header>
      <div className="assistant-tabs" role="tablist" aria-label="Панель ОРВ" onKeyDown={walk}>
        {ASSISTANT_TABS.map((id) => (
          <button
            key={id}
            type="button"
            role="tab"
            aria-selected={id === tab}
            tabIndex={id === tab ? 0 : -1}
            onClick={() => useAssistantPanel.setState({ tab: id })}
          >
            {TAB_NAMES[id]}
          </button>
        ))}
      </div>
      <div className="assistant-content" role="tabpanel" aria-label={TAB_NAMES[tab]}>
        {tab === 'ask' && <AskTab />}
        {tab === 'look' && <LookControls compact />}
        {tab === 'sound' && <SoundTab />}
        {tab === 'character' && <CharacterTab />}
      </div>
      <footer>
        <span>Рядом, когда нужен</span>
        <span>ОРВ / 01</span>
      </footer>
    </section>
  );
}
