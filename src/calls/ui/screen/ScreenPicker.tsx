/*
 * Holds the state of the sharing dialog: the loaded sources, the tab, the chosen source and the
 * settings. ScreenSources and ScreenModePanel only show this state and report changes back.
 * Starting turns the settings into capture parameters with screenChoice, adds the chosen source if
 * there is one, and passes the result to onStart. Closing the dialog is left to the parent.
 */
import { useEffect, useState } from 'react';
import type { DisplaySource } from '../../../common/bridge';
import { Button } from '../../../kit/Button';
import { Choice } from '../../../kit/Choice';
import { ModalCard } from '../../../kit/ModalCard';
import { ScreenModePanel } from './ScreenModePanel';
import { ScreenSources } from './ScreenSources';
import {
  describeMode,
  FIRST_SCREEN_SETTINGS,
  modeName,
  type ScreenShareChoice,
  screenChoice,
  withHd,
  withMode,
} from './screen-mode';
import './ScreenPicker.css';

const SCREEN_PICKER_TABS = [
  { id: 'window', name: 'Приложения' },
  { id: 'screen', name: 'Весь экран' },
] as const;

/**
 * The ids aren't kept in state: the selected one is derived from mode and hd, and a click is
 * turned back into them by withMode or withHd. Picking HD while in the cinema mode therefore also
 * switches the mode to 'motion'.
 */
const QUALITIES = [
  { id: 'sd', name: 'SD' },
  { id: 'hd', name: 'HD' },
  { id: 'cinema', name: 'Кино' },
] as const;

interface ScreenPickerProps {
  /** What can be shown; null where the system asks in a window of its own. */
  loadSources: () => Promise<DisplaySource[] | null>;
  onStart: (choice: ScreenShareChoice) => void;
  /** Offered while something is shown. */
  onStop?: () => void;
  onClose: () => void;
}

/** Asks what to show to the others, and how. */
export function ScreenPicker({ loadSources, onStart, onStop, onClose }: ScreenPickerProps) {
  // Undefined while loading, null where the system asks, otherwise a list. The start button needs
  // all three: it is disabled while loading, enabled for null, and for a list waits until
  // something is chosen.
  const [sources, setSources] = useState<DisplaySource[] | null>();
  const [tab, setTab] = useState<DisplaySource['kind']>('window');
  const [chosenId, setChosenId] = useState<string>();
  const [settings, setSettings] = useState(FIRST_SCREEN_SETTINGS);
  const [isPanelOpen, setPanelOpen] = useState(false);
  const { mode, hd } = settings;
  // A double click passes its id directly, so it doesn't depend on the choice having reached the
  // state yet. The start button calls this with no argument, as its click event would otherwise be
  // taken for an id. Without an id the sourceId key is left out altogether.
  const start = (sourceId = chosenId) => {
    onStart({ ...screenChoice(settings), ...(sourceId && { sourceId }) });
  };

  // Runs again whenever loadSources is a different function, so the parent should pass a stable
  // one.
  useEffect(() => {
    // Belongs to one run of the effect: a list that arrives after the dialog has closed, or after
    // loadSources was replaced, is dropped.
    let isOpen = true;
    void loadSources().then((loaded) => isOpen && setSources(loaded));
    return () => {
      isOpen = false;
    };
  }, [loadSources]);

  return (
    <ModalCard label="Демонстрация экрана" className="screen-picker" onClose={onClose}>
      <h2>Демонстрация экрана</h2>
      {mode === 'cinema' && (
        <p className="screen-picker-note">
          Режим «Кино»: 1080p, 30 к/с, со звуком компьютера. DRM даёт чёрный кадр. Звук AC3 и DTS
          обычно не слышен.
        </p>
      )}
      <Choice
        label="Что показать"
        options={SCREEN_PICKER_TABS}
        value={tab}
        onChange={(next) => {
          setTab(next);
          // The chosen source belongs to the tab just left. If it were kept, it would be out of
          // sight and the start button would still share it.
          setChosenId(undefined);
        }}
      />
      <ScreenSources
        sources={sources}
        kind={tab}
        chosenId={chosenId}
        onChoose={setChosenId}
        onStart={start}
      />
      <div className="screen-mode">
        <p>
          <b>{modeName(mode)}</b>
          <small>{describeMode(settings)}</small>
        </p>
        <Choice
          label="Качество"
          options={QUALITIES}
          value={mode === 'cinema' ? 'cinema' : hd ? 'hd' : 'sd'}
          onChange={(quality) =>
            setSettings(
              quality === 'cinema'
                ? withMode(settings, 'cinema')
                : withHd(settings, quality === 'hd'),
            )
          }
        />
        <Button aria-expanded={isPanelOpen} onClick={() => setPanelOpen(!isPanelOpen)}>
          Режим
        </Button>
      </div>
      {isPanelOpen && <ScreenModePanel settings={settings} onChange={setSettings} />}
      <div className="modal-actions">
        <Button onClick={onClose}>Отмена</Button>
        {onStop && (
          <Button kind="danger" onClick={onStop}>
            Остановить
          </Button>
        )}
        <Button
          kind="primary"
          disabled={sources === undefined || (sources !== null && !chosenId)}
          onClick={() => start()}
        >
          Начать трансляцию
        </Button>
      </div>
    </ModalCard>
  );
}
