/*
 * Sums up the current cabin in one line, with buttons to open or leave it. It renders nothing when
 * channelId matches no known channel, which is also how it vanishes after leaving.
 */
import { Button } from '../../kit/Button';
import { leaveRoom } from '../leave';
import { useRooms } from './use-rooms';
import './InRoomBar.css';

/** The open cabin, while the user is elsewhere. */
export function InRoomBar({ open }: { open: () => void }) {
  const { channels, channelId, participants, mic, deafened, playback } = useRooms(
    'channels',
    'channelId',
    'participants',
    'mic',
    'deafened',
    'playback',
  );
  const channel = channels.find(({ id }) => id === channelId);
  if (!channel) return null;
  // The user is among the participants, so four of them read as «ещё 3».
  const others = participants.length - 1;
  // The first entry is always a text, so the line isn't empty; conditions that fail leave false,
  // which is filtered out below.
  const states = [
    others > 0 ? `ещё ${others}` : 'вы одни',
    mic === 'talking' && 'вы в эфире',
    deafened && 'звук выключен',
    playback.trackId !== null && !playback.paused && 'играет музыка',
  ];
  return (
    <div className="rooms-bar">
      <i aria-hidden>●</i>
      <p role="status">
        <b>Вы в каюте «{channel.name}»</b> · {states.filter(Boolean).join(' · ')}
      </p>
      <Button onClick={open}>Открыть</Button>
      <Button kind="danger" onClick={leaveRoom}>
        Выйти
      </Button>
    </div>
  );
}
