import {
  LOOK_FONTS,
  LOOK_PRESETS,
  type LookPalette,
  lookFont,
  MOTION_LEVELS,
  presetPalette,
} from '../platform/look';
import { useSettings } from '../platform/settings';
import { LOOK_PRESET_GLYPHS } from '../visuals/icons/look-preset-glyphs';
import { Button } from './Button';
import { Choice } from './Choice';
import './LookControls.css';

const MOST_GLOW = 60;
const COLORS = { primary: 'Основной', secondary: 'Второй', background: 'Фон' } as const;

/** Theme, headline font and movement; `compact` leaves out the colours. */
export function LookControls({ compact = false }: { compact?: boolean }) {
  const look = useSettings((settings) => settings.look);
  const motion = useSettings((settings) => settings.motion);
  const { patch } = useSettings.getState();
  const palette = look.palettes[look.selected];

  /** Every theme keeps its own edits. */
  function change(edits: Partial<LookPalette>) {
    const palettes = { ...look.palettes, [look.selected]: { ...palette, ...edits } };
    patch({ look: { ...look, palettes } });
  }

  return (
    <div className="look-controls">
      <fieldset aria-label="Тема" className="look-presets">
        {LOOK_PRESETS.map(({ id, name, icon }) => (
          <button
            key={id}
            type="button"
            className="look-choice"
            title={name}
            aria-pressed={id === look.selected}
            onClick={() => patch({ look: { ...look, selected: id } })}
          >
            <Swatch palette={look.palettes[id]} />
            <svg viewBox="0 0 24 24" aria-hidden="true">
              {LOOK_PRESET_GLYPHS[icon]}
            </svg>
            {name}
          </button>
        ))}
      </fieldset>

      <h3 className="settings-heading">Шрифт крупных надписей</h3>
      <fieldset aria-label="Шрифт крупных надписей" className="look-fonts">
        {LOOK_FONTS.map(({ id, name, stack }) => (
          <button
            key={id}
            type="button"
            className="look-choice"
            aria-label={`Шрифт: ${name}`}
            aria-pressed={id === palette.font}
            onClick={() => change({ font: id })}
          >
            <b style={{ fontFamily: stack }}>Орванта</b>
            {name}
          </button>
        ))}
      </fieldset>
      <p className="settings-note">
        Сейчас: {lookFont(palette.font).name}. Шрифт – только для заголовков и крупных цифр; текст
        остаётся обычным, чтобы читался.
      </p>

      <h3 className="settings-heading">Анимации</h3>
      <Choice
        label="Анимации"
        options={MOTION_LEVELS}
        value={motion}
        onChange={(level) => patch({ motion: level })}
      />
      {!compact && <ColorControls palette={palette} change={change} />}
    </div>
  );
}

/** What the user made of a theme, in small. */
function Swatch({ palette }: { palette: LookPalette }) {
  const { angle, primary, secondary, background } = palette;
  return (
    <span className="look-swatch" style={{ background }}>
      <i style={{ background: `linear-gradient(${angle}deg, ${secondary}, ${primary})` }} />
    </span>
  );
}

interface ColorControlsProps {
  palette: LookPalette;
  change: (edits: Partial<LookPalette>) => void;
}

function ColorControls({ palette, change }: ColorControlsProps) {
  const selected = useSettings((settings) => settings.look.selected);
  const name = LOOK_PRESETS.find(({ id }) => id === selected)?.name;
  return (
    <>
      <h3 className="settings-heading">Цвета темы «{name}»</h3>
      <div className="look-colors">
        {(['primary', 'secondary', 'background'] as const).map((key) => (
          <label key={key} className="look-color">
            <input
              type="color"
              value={palette[key]}
              onChange={(event) => change({ [key]: event.target.value.toLowerCase() })}
            />
            <span>
              {COLORS[key]}
              <small>{palette[key].toUpperCase()}</small>
            </span>
          </label>
        ))}
      </div>
      <label className="look-glow">
        Свечение {palette.glow}%
        <input
          type="range"
          min={0}
          max={MOST_GLOW}
          value={palette.glow}
          onChange={(event) => change({ glow: event.target.valueAsNumber })}
        />
      </label>
      <p className="settings-note">
        Текст и кнопки сами подтягиваются до читаемости. У каждой темы свои правки.
      </p>
      <Button onClick={() => change(presetPalette(selected))}>Сбросить эту тему</Button>
    </>
  );
}
