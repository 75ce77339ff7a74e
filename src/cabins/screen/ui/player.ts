import { musicRoomManager } from '../../session/manager';
import { useOpenCabin } from '../../session/state';
import { visitCabin } from '../../ui/visit-cabin';
import { useScreens } from '../state';

/** A window that the user has closed pauses its picture, but says so a little late. */
const PAUSE_MS = 100;

const players = new WeakMap<MediaStreamTrack, HTMLVideoElement>();

/**
 * Plays a watched screen, without its sound. There is one player for the whole time, so that its small
 * window stays open while the user is elsewhere in the application.
 */
export function screenPlayer(track: MediaStreamTrack): HTMLVideoElement {
  const known = players.get(track);
  if (known) return known;
  const player = document.createElement('video');
  players.set(track, player);
  Object.assign(player, { srcObject: new MediaStream([track]), muted: true, playsInline: true });
  const isWatched = () => useScreens.getState().watched?.picture === track;
  player.addEventListener('leavepictureinpicture', () => {
    setTimeout(() => {
      const room = useOpenCabin.getState().cabin?.room;
      if (!isWatched() || !room) return;
      if (player.isConnected) void player.play();
      else if (player.paused) musicRoomManager.screens?.stopWatch();
      else void visitCabin(room);
    }, PAUSE_MS);
  });
  const stop = useScreens.subscribe(() => {
    if (isWatched()) return;
    stop();
    if (document.pictureInPictureElement === player) void document.exitPictureInPicture();
    player.srcObject = null;
  });
  return player;
}
