/*
 * Draws the button that starts and stops the relay of the music program's sound, with a help text
 * and a status line. It keeps no state of its own: whether the relay is live, is starting or has
 * news is read from `./relayed`, and the button calls the functions there, whose changes come back
 * through the same subscriptions.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { HelpPopover } from '../../kit/HelpPopover';
import { Icon } from '../../visuals/icons';
import {
  isComputerSoundRelayed,
  onComputerSoundRelayed,
  relayAppSound,
  stopActiveComputerSound,
  useAppSound,
} from './relayed';
import './YandexMusicCapture.css';

const PLAYING = 'Музыка идёт от робота Tunora. Микрофон остаётся только вашим голосом.';

/** Lets the cabin hear the music program on this computer. */
export function YandexMusicCapture() {
  const isLive = useSyncExternalStore(onComputerSoundRelayed, isComputerSoundRelayed);
  const { isStarting, news } = useAppSound();
  // The effect does nothing but return its cleanup. The store outlives this component, so without
  // it an old message would be there again at the next mount.
  useEffect(() => () => useAppSound.setState({ news: '' }), []);
  // Starting goes before live, and live before news, so news shows only while nothing runs or
  // begins.
  const note = isStarting ? 'Подключаем Яндекс Музыку…' : isLive ? PLAYING : news;
  const text = isLive ? 'Яндекс Музыка в каюте' : 'Яндекс Музыка в каюту';
  return (
    <div className="computer-sound">
      <button
        type="button"
        aria-pressed={isLive}
        disabled={isStarting}
        onClick={isLive ? stopActiveComputerSound : relayAppSound}
      >
        <span>
          <Icon name={isLive ? 'speaker' : 'speaker-off'} size={18} />
        </span>
        {isStarting ? 'Подключаем…' : text}
      </button>
      <HelpPopover title="Яндекс Музыка в каюте">
        <p>
          Включите музыку в Яндекс Музыке на этом компьютере и нажмите кнопку. В каюте её слышно от
          робота Tunora, микрофон остаётся вашим голосом.
        </p>
        <p>
          Уходит звук только Яндекс Музыки: голоса каюты и остальной компьютер не уходят, эха нет.
          Нужна Windows 10 2004 или новее.
        </p>
      </HelpPopover>
      <p role="status">{note}</p>
    </div>
  );
}
