import { chatName } from '../../../chats/chat-name';
import { CallBar } from '../../ui/CallBar';
import { MicrophoneButton } from '../../ui/MicrophoneButton';
import { RouteButton } from '../../ui/RouteButton';
import { type RoomCallSnapshot, roomCallManager } from '../manager';
import { setSmall } from './window-size';

export function GroupCallBar({ call }: { call: RoomCallSnapshot }) {
  const { room, peers, micOn, isHeld, isOffline } = call;
  const heard = peers.filter(({ state }) => state === 'active').length;
  return (
    <CallBar
      line={isOffline ? 'Нет связи с сервером' : `Звонок группы · ${heard + 1}`}
      name={chatName(room)}
      onExpand={() => setSmall(false)}
      hangUp={{ title: 'Выйти из звонка', onClick: () => void roomCallManager.leave() }}
    >
      <MicrophoneButton
        isMuted={!micOn}
        isHeld={isHeld}
        onChange={(isOn) => roomCallManager.setMicOn(isOn)}
      />
      <RouteButton />
    </CallBar>
  );
}
