import { countCallers, useLiveRoom } from '../../../chats/live-rooms';
import type { BareJid } from '../../../common/jid';
import { IconButton } from '../../../kit/IconButton';
import { showError } from '../../../kit/toast';
import { roomCallManager, useRoomCall } from '../manager';
import { setSmall } from './window-size';
import './GroupCallButton.css';

/** The way into the call of a group, and back to its window. */
export function GroupCallButton({ room }: { room: BareJid }) {
  const isJoined = useLiveRoom(room, (live) => live.isJoined);
  const count = useLiveRoom(room, countCallers);
  const isJoining = useRoomCall(({ joiningRoom }) => joiningRoom === room);
  /** How many are in it as its window says, also while the room says nothing; 0 outside. */
  const countInside = useRoomCall(({ call }) => (call?.room === room ? call.peers.length + 1 : 0));

  if (isJoining) {
    return (
      <IconButton
        className="group-call-on"
        icon="close"
        title="Не входить в звонок"
        onClick={() => void roomCallManager.leave()}
      >
        Входим…
      </IconButton>
    );
  }
  if (countInside > 0) {
    return (
      <IconButton
        className="group-call-on"
        icon="phone"
        title="Вернуться к звонку"
        onClick={() => setSmall(false)}
      >
        {countInside}
      </IconButton>
    );
  }
  if (!isJoined) return null;
  return (
    <IconButton
      className={count > 0 ? 'group-call-on' : undefined}
      icon="phone"
      title={count > 0 ? `Войти в звонок, участников: ${count}` : 'Войти в звонок'}
      onClick={() => void enter(room)}
    >
      {count > 0 && (
        <>
          <span>Войти в звонок ·</span> {count}
        </>
      )}
    </IconButton>
  );
}

async function enter(room: BareJid): Promise<void> {
  try {
    setSmall(false);
    await roomCallManager.join(room);
  } catch (error) {
    showError(error);
  }
}
