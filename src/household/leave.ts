import { peers } from './absent';
import { releaseDj } from './dj';
import { EMPTY_CABIN, roomsMediaStore, roomsStore } from './store';
import { releaseMic, stopCamera, stopScreenShare } from './voice';

/** Whatever belongs to the open cabin ends with it. */
export function leaveRoom(): void {
  if (roomsStore.getState().channelId === null) return;
  // The others keep the place where the track stands.
  releaseDj();
  releaseMic();
  stopScreenShare();
  stopCamera();
  peers.clear();
  roomsMediaStore.setState({ watchers: {} });
  roomsStore.setState(EMPTY_CABIN);
}
