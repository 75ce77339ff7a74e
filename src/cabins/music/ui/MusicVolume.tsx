import type { CSSProperties } from 'react';
import { useSettings } from '../../../platform/settings';
import { Icon } from '../../../visuals/icons';

export function MusicVolume() {
  const volume = useSettings((settings) => settings.musicVolume);
  return (
    <label className="music-volume" title="Громкость музыки у меня">
      <Icon name={volume === 0 ? 'speaker-off' : 'speaker'} size={18} />
      <input
        type="range"
        aria-label="Громкость музыки у меня"
        min={0}
        max={100}
        value={volume}
        style={{ '--done': volume / 100 } as CSSProperties}
        onChange={({ target }) =>
          useSettings.getState().patch({ musicVolume: target.valueAsNumber })
        }
      />
    </label>
  );
}
