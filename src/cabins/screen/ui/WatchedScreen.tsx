import { useCallback } from 'react';
import { IconButton } from '../../../kit/IconButton';
import { Range } from '../../../kit/Range';
import { Icon } from '../../../visuals/icons';
import { musicRoomManager } from '../../session/manager';
import { useCabinMember } from '../../session/members';
import { attempt } from '../../ui/attempt';
import { Theatre } from '../../ui/Theatre';
import { setScreenVolume, useScreens, type WatchedScreen as Watched } from '../state';
import { screenPlayer } from './player';
import './WatchedScreen.css';

/** Somebody's screen, as large as there is room. */
export function WatchedScreen({ watched: { nick, picture, hasSound } }: { watched: Watched }) {
  const { name } = useCabinMember(nick);
  const canFloat = document.pictureInPictureEnabled && picture;
  const openWindow = () => picture && screenPlayer(picture).requestPictureInPicture();
  return (
    <Theatre
      label="Показ экрана"
      title={`Экран · ${name}`}
      closeTitle="Закрыть показ"
      onClose={() => musicRoomManager.screens?.stopWatch()}
      controls={
        <>
          {hasSound && <ScreenVolume />}
          {canFloat && (
            <IconButton
              icon="picture-in-picture"
              title="В окне"
              onClick={() => void attempt(openWindow)}
            />
          )}
        </>
      }
    >
      {/* The picture covers it as soon as there is one. */}
      <p className="screen-awaited" role="status">
        Подключаемся к экрану…
      </p>
      {picture && <Picture key={picture.id} track={picture} />}
    </Theatre>
  );
}

function Picture({ track }: { track: MediaStreamTrack }) {
  const hang = useCallback(
    (place: HTMLElement | null) => {
      const player = screenPlayer(track);
      place?.append(player);
      player.play().catch(() => {});
      return () => player.remove();
    },
    [track],
  );
  return <div ref={hang} className="screen-picture" />;
}

function ScreenVolume() {
  const volume = useScreens((screens) => screens.volume);
  const percent = Math.round(volume * 100);
  return (
    <div className="screen-volume" title="Громкость показа">
      <Icon name={percent === 0 ? 'speaker-off' : 'speaker'} size={18} />
      <Range
        aria-label="Громкость показа"
        aria-valuetext={`${percent} %`}
        max={200}
        step={5}
        value={percent}
        onChange={({ target }) => setScreenVolume(target.valueAsNumber / 100)}
      />
    </div>
  );
}
