import { cabinPeople } from '../../../calls/group/cabin-state';
import { useSession } from '../../../chats/store';
import type { BareJid } from '../../../common/jid';
import { Button } from '../../../kit/Button';
import { ownNick } from '../../../messaging/rooms/own-presence';
import { Icon } from '../../../visuals/icons';
import { useFacts } from '../../facts';
import { musicRoomManager } from '../../session/manager';
import { useCabinMember, useCabinNames } from '../../session/members';
import { attempt } from '../../ui/attempt';
import { useScreens } from '../state';
import './ScreenNews.css';

/** Who shows a screen: the user, and others whom they could watch. */
export function ScreenNews({ room }: { room: BareJid }) {
  const isSharing = useScreens((screens) => screens.isSharing);
  const watched = useScreens((screens) => screens.watched?.nick);
  const sharers = useFacts(() =>
    [...cabinPeople(room)].flatMap(([nick, { screen }]) =>
      screen && nick !== ownNick(room) ? nick : [],
    ),
  ).filter((nick) => nick !== watched);
  if (!isSharing && sharers.length === 0) return null;
  return (
    <div className="screen-news">
      {isSharing && <OwnScreen />}
      {sharers.map((nick) => (
        <ScreenOffer key={nick} nick={nick} />
      ))}
    </div>
  );
}

function OwnScreen() {
  const viewers = useCabinNames(useScreens((screens) => screens.viewers));
  return (
    <div>
      <Icon name="screen-share" />
      <p role="status">
        {viewers.length > 0
          ? `Вы показываете экран. Смотрят: ${viewers.join(', ')}.`
          : 'Вы показываете экран. Пока никто не смотрит. Голос идёт как шёл.'}
      </p>
      <Button kind="danger" onClick={() => musicRoomManager.screens?.stopSharing()}>
        Остановить
      </Button>
    </div>
  );
}

function ScreenOffer({ nick }: { nick: string }) {
  const { name, person } = useCabinMember(nick);
  const isMine = useSession(({ jid }) => jid === person);
  const text = isMine ? 'Другое ваше устройство показывает экран' : `${name} показывает экран`;
  return (
    <button
      type="button"
      aria-label={`${text} · Смотреть`}
      onClick={() => void attempt(() => musicRoomManager.screens?.watch(nick))}
    >
      <Icon name="monitor" />
      <span>{text}</span>
      <b>Смотреть</b>
    </button>
  );
}
