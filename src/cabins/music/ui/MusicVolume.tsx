/*
 * Binds a slider to the musicVolume setting: the value is read from the settings store and each
 * change is patched back there, so slider and icon follow the stored value and keep none of their
 * own.
 */
import { Range } from '../../../kit/Range';
import { useSettings } from '../../../platform/settings';
import { Icon } from '../../../visuals/icons';

export function MusicVolume() {
  const volume = useSettings((settings) => settings.musicVolume);
  return (
    <div className="music-volume" title="Громкость музыки у меня">
      <Icon name={volume === 0 ? 'speaker-off' : 'speaker'} size={18} />
      <Range
        aria-label="Громкость музыки у меня"
        max={100}
        value={volume}
        onChange={({ target }) =>
          useSettings.getState().patch({ musicVolume: target.valueAsNumber })
        }
      />
    </div>
  );
}
