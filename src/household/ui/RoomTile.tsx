/*
 * Draws one participant's camera, screen or avatar with a caption and buttons. TileContent decides
 * between the avatar, an offer to watch, a waiting note and the video itself, while TileButtons
 * acts on the element that RoomTile holds in a ref. Focus and pointing belong to the parent and
 * change through onFocus and onPointer; watching, volume and pointers live in the stores. The
 * helper isWatched decides for both the caption and the buttons whether a screen counts as
 * received from somebody else.
 */
import { useRef } from 'react';
import { TrackVideo } from '../../calls/ui/TrackVideo';
import { ownValue } from '../../common/record';
import { Button } from '../../kit/Button';
import { IconButton } from '../../kit/IconButton';
import { Range } from '../../kit/Range';
import { useModuleContext } from '../../platform/services';
import { PlanetAvatar } from '../../visuals/avatar';
import { Icon } from '../../visuals/icons';
import { setScreenVolume, setWatching, updatePersonPrefs } from '../people';
import { pointAtScreen } from '../pointers';
import { stopScreenShare } from '../voice';
import { fillScreen } from './fill-screen';
import { PointerLayer } from './PointerLayer';
import { report } from './report';
import type { StageTile } from './stage-tiles';
import { useRooms, useRoomsMedia } from './use-rooms';

const KIND_NAMES = { screen: 'экран', camera: 'камера', avatar: 'без видео' } as const;

interface RoomTileProps {
  tile: StageTile;
  isFocus: boolean;
  /** Nobody hears a screen better than the one they look at. */
  hasSoundControl: boolean;
  /**
   * While true, presses on this tile's screen are sent as pointer marks; the parent holds one such
   * key, so turning it on here turns it off elsewhere.
   */
  isPointing: boolean;
  onFocus: (isOn: boolean) => void;
  onPointer: (isOn: boolean) => void;
}

/** One camera, one screen, or somebody without either. */
export function RoomTile(props: RoomTileProps) {
  const { tile, isFocus, hasSoundControl } = props;
  const { person, name, kind, feed } = tile;
  const { connected, speaking, peers } = useRoomsMedia('connected', 'speaking', 'peers');
  const tileRef = useRef<HTMLLIElement>(null);
  const isSpeaking = person && speaking.includes(person.peerId);
  // The media state wins where it knows the peer: with micOn false the icon shows even if onAir is
  // true. The onAir flag counts when there is no such value.
  const isHeard = person && (peers[person.peerId]?.micOn ?? person.onAir);
  const isOwnScreen = kind === 'screen' && person?.self;
  // Parts that don't apply are false, null or undefined and get filtered out, so a focused screen
  // without speech gives "seen screen focus".
  const classes = [
    kind !== 'avatar' && 'seen',
    kind === 'screen' && 'screen',
    isFocus && 'focus',
    isSpeaking && 'speaking',
  ].filter(Boolean);
  return (
    <li ref={tileRef} className={classes.join(' ')} aria-label={`${name}: ${KIND_NAMES[kind]}`}>
      <TileContent {...props} />
      <footer>
        <b>
          {name}
          {person?.self && ' (вы)'}
          {kind === 'screen' && ' · экран'}
        </b>
        {kind !== 'screen' && !isHeard && (
          <Icon name="mic-off" size={14} title="Микрофон выключен" />
        )}
        {isOwnScreen && connected && <Watchers peerId={person.peerId} />}
        {isWatched(tile) && feed?.hasAudio && hasSoundControl && (
          <ScreenSound peerId={feed.peerId} name={name} />
        )}
      </footer>
      {kind !== 'avatar' && <TileButtons {...props} place={() => tileRef.current} />}
    </li>
  );
}

/** Somebody else's screen that this window receives. */
function isWatched({ kind, feed }: StageTile): boolean {
  // The user's own feed may be marked as watching too, so it has to be ruled out by its local
  // flag.
  return kind === 'screen' && feed !== null && !feed.local && feed.watching;
}

/**
 * The order of the checks matters. An avatar needs no feed, and a feed that isn't watched must get
 * its offer before the track is looked at, or it could be taken for a video that is still
 * connecting.
 */
function TileContent({ tile, isPointing, onFocus }: RoomTileProps) {
  const { person, name, kind, feed, stream, isMirrored } = tile;
  const { pointers } = useRooms('pointers');
  // Without a stream, or with a stream that has no video yet, track is undefined. Of several video
  // tracks the first is shown.
  const [track] = stream?.getVideoTracks() ?? [];
  if (kind === 'avatar') return <PlanetAvatar name={name} />;
  if (feed && !feed.local && !feed.watching) {
    const { peerId } = feed;
    // Accepting a screen also makes its tile large, in one click.
    const watch = () => {
      setWatching(peerId, true);
      onFocus(true);
    };
    // A camera is missing because the user turned this person's video off, so its button clears
    // that preference and leaves the focus as it is. A screen waits for consent through
    // setWatching.
    return kind === 'camera' ? (
      <div className="rooms-unseen">
        <p>Видео {name} отключено вами</p>
        <Button onClick={() => updatePersonPrefs(peerId, { videoOff: false })}>
          Включить видео
        </Button>
      </div>
    ) : (
      <div className="rooms-unseen">
        <p>{name} показывает экран</p>
        <Button kind="primary" icon="eye" onClick={watch}>
          Смотреть
        </Button>
      </div>
    );
  }
  // From here on the feed is the user's own or a watched one, or there is none at all, and just
  // the picture may be lacking.
  if (!track) return <p className="rooms-unseen">Подключаем видео…</p>;
  return (
    <>
      <TrackVideo
        track={track}
        className={isMirrored ? 'mirrored' : undefined}
        aria-label={`${name}: ${KIND_NAMES[kind]}`}
      />
      {kind === 'screen' && person && (
        <PointerLayer
          marks={pointers.filter(({ owner }) => owner === person.peerId)}
          isActive={isPointing}
          onPoint={(x, y) => void report(pointAtScreen(person.peerId, x, y))}
        />
      )}
    </>
  );
}

interface TileButtonsProps extends RoomTileProps {
  /**
   * A function and not an element, because the ref is still empty during the first render; it is
   * read when a button is clicked.
   */
  place: () => HTMLElement | null;
}

function TileButtons(props: TileButtonsProps) {
  const { tile, isFocus, isPointing, onFocus, onPointer, place } = props;
  const { person, kind, feed, stream } = tile;
  const { connected } = useRoomsMedia('connected');
  const { navigate } = useModuleContext();
  // Decides about "Не смотреть" and the way to Link, which make no sense for the user's own screen
  // or one that isn't received.
  const isOther = isWatched(tile);

  // The focus is given up only if this tile has it: onFocus(false) clears the parent's key
  // whichever tile is large, so an unconditional call would shrink another one.
  function leave(): void {
    if (feed) setWatching(feed.peerId, false);
    if (isFocus) onFocus(false);
  }
  // Nothing happens if the tile or its video is gone by now, and a refusal by the browser is
  // swallowed, so the click leaves no unhandled rejection.
  const float = () =>
    place()
      ?.querySelector('video')
      ?.requestPictureInPicture()
      .catch(() => {});

  return (
    <div className="rooms-tile-buttons">
      <IconButton
        size="small"
        icon="search"
        title={isFocus ? 'Меньше' : 'Крупно'}
        onClick={() => onFocus(!isFocus)}
      />
      {stream && (
        <IconButton
          size="small"
          icon="fullscreen"
          title="Во весь экран"
          onClick={() => fillScreen(place())}
        />
      )}
      {stream && document.pictureInPictureEnabled && (
        <IconButton size="small" icon="picture-in-picture" title="Поверх окон" onClick={float} />
      )}
      {isOther && <IconButton size="small" icon="close" title="Не смотреть" onClick={leave} />}
      {kind === 'screen' && stream && connected && (
        <IconButton
          size="small"
          icon="star"
          title={isPointing ? 'Убрать указку' : 'Указка'}
          aria-pressed={isPointing}
          onClick={() => onPointer(!isPointing)}
        />
      )}
      {isOther && (
        <IconButton
          size="small"
          icon="link"
          title="Link – пока только показ экрана, управления нет"
          aria-label="Перейти в Link"
          onClick={() => navigate('link')}
        />
      )}
      {kind === 'screen' && person?.self && (
        <IconButton size="small" icon="screen-stop" title="Остановить" onClick={stopScreenShare} />
      )}
    </div>
  );
}

function Watchers({ peerId }: { peerId: string }) {
  const { watchers } = useRoomsMedia('watchers');
  // A peer without an entry counts as having no watchers, which gives the "nobody yet" text.
  const names = ownValue(watchers, peerId) ?? [];
  return <small>{names.length ? `Смотрят: ${names.join(', ')}` : 'Пока никто не смотрит'}</small>;
}

function ScreenSound({ peerId, name }: { peerId: string; name: string }) {
  const { screenVolume } = useRooms('screenVolume');
  // Without a saved value the sound is at 100, the middle of a slider from 0 to 200. A saved 0
  // stays 0, since ?? replaces just null and undefined.
  const volume = ownValue(screenVolume, peerId) ?? 100;
  return (
    <span className="rooms-screen-sound">
      Звук трансляции · {volume}%
      <Range
        aria-label={`Звук трансляции: ${name}`}
        max={200}
        step={5}
        value={volume}
        onChange={({ target }) => setScreenVolume(peerId, target.valueAsNumber)}
      />
    </span>
  );
}
