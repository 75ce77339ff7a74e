import { useEffect, useId, useRef } from 'react';
import { createPortal } from 'react-dom';
import { CloseButton } from '../../kit/IconButton';
import { LookControls } from '../../kit/LookControls';
import { useBorrowedFocus, useEscape } from '../../kit/overlay';
import { Tabs } from '../../kit/Tabs';
import { AskTab, type AskTabProps } from './AskTab';
import { AssistantRobot } from './AssistantRobot';
import { CharacterTab } from './CharacterTab';
import { SoundTab } from './SoundTab';
import {
  ASSISTANT_TABS,
  type AssistantTab,
  closeAssistant,
  stopAssistantVoice,
  useAssistantPanel,
} from './voice';
import './AssistantPanel.css';

const TAB_NAMES = {
  ask: 'Спросить',
  look: 'Вид',
  sound: 'Звук',
  character: 'Характер',
} satisfies Record<AssistantTab, string>;

const TABS = ASSISTANT_TABS.map((id) => ({ id, name: TAB_NAMES[id] }));

export function AssistantPanel(props: AskTabProps) {
  const isOpen = useAssistantPanel((panel) => panel.open);
  return isOpen && createPortal(<OpenPanel {...props} />, document.body);
}

function OpenPanel({ isThere }: AskTabProps) {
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
      <Tabs
        label="Панель ОРВ"
        tabs={TABS}
        value={tab}
        onChange={(id) => useAssistantPanel.setState({ tab: id })}
      />
      <div className="assistant-content" role="tabpanel" aria-label={TAB_NAMES[tab]}>
        {tab === 'ask' && <AskTab isThere={isThere} />}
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
