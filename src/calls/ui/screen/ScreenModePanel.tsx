/*
 * Draws the stream settings: radio buttons for the modes, two extra choices for the custom mode
 * and a checkbox for the computer's sound. The panel keeps no settings itself. Its controls build
 * a new settings object from the one in the props and hand it to onChange, and the next render
 * shows the result. Modes and sound go through withMode and withSound, so the rules that tie the
 * cinema mode to its sound stay in one place.
 */
import { useId } from 'react';
import { Choice } from '../../../kit/Choice';
import { HelpPopover } from '../../../kit/HelpPopover';
import {
  SCREEN_FRAME_RATES,
  SCREEN_MODES,
  type ScreenSettings,
  withMode,
  withSound,
} from './screen-mode';

const RESOLUTIONS = [
  { id: '720p', name: '720p' },
  { id: '1080p', name: '1080p' },
  { id: 'source', name: 'Исходное' },
] as const;
/**
 * Choice is given string ids here, so 30 becomes the id '30', and the panel turns it back with
 * Number before storing it. The literal type keeps the ids limited to the known rates.
 */
const RATES = SCREEN_FRAME_RATES.map((rate) => ({ id: `${rate}` as const, name: `${rate} к/с` }));

interface ScreenModePanelProps {
  settings: ScreenSettings;
  /**
   * Receives the whole settings object, not just the field that changed.
   */
  onChange: (settings: ScreenSettings) => void;
}

export function ScreenModePanel({ settings, onChange }: ScreenModePanelProps) {
  // The shared name makes the browser treat the radios as one group; an id from React keeps two
  // panels on one page from sharing it.
  const group = useId();
  const { mode, customResolution, customFrameRate, soundWanted } = settings;
  return (
    <fieldset ref={reveal} className="screen-modes" aria-label="Режим стрима">
      {SCREEN_MODES.map(({ id, name, description }) => (
        <label key={id}>
          <input
            type="radio"
            name={group}
            checked={id === mode}
            onChange={() => onChange(withMode(settings, id))}
          />
          <span>
            {name}
            <small>{description}</small>
          </span>
        </label>
      ))}
      {mode === 'custom' && (
        <div className="screen-custom">
          <Choice
            label="Разрешение"
            options={RESOLUTIONS}
            value={customResolution}
            onChange={(resolution) => onChange({ ...settings, customResolution: resolution })}
          />
          <Choice
            label="Кадров в секунду"
            options={RATES}
            value={`${customFrameRate}`}
            onChange={(rate) =>
              onChange({ ...settings, customFrameRate: Number(rate) as typeof customFrameRate })
            }
          />
        </div>
      )}
      <div className="screen-sound">
        <label>
          <input
            type="checkbox"
            checked={soundWanted}
            onChange={(event) => onChange(withSound(settings, event.target.checked))}
          />
          Звук компьютера
        </label>
        <HelpPopover title="Про звук компьютера">
          <p>
            Уходит весь звук компьютера, вместе с голосами из звонка: собеседник может слышать себя
            с задержкой. Убрать свой звонок из захвата программа пока не умеет.
          </p>
          <p>
            Наушники не спасают – захват берёт то, что идёт в них. Включайте на время фильма или
            музыки, для разговора лучше выключить.
          </p>
          <p>
            Выключенный микрофон глушит только голос: звук компьютера идёт дальше, убрать его –
            остановить показ. Без наушников микрофон ловит ещё и колонки – собеседник слышит фильм
            дважды.
          </p>
        </HelpPopover>
      </div>
    </fieldset>
  );
}

/** In a low window it opens below the edge. */
function reveal(panel: HTMLElement | null): void {
  // 'nearest' scrolls no further than needed, and not at all if the panel is already in full view.
  // React passes null when the panel goes away. As a module-level function the ref stays the same
  // between renders, so changing a setting doesn't scroll again.
  panel?.scrollIntoView({ block: 'nearest' });
}
