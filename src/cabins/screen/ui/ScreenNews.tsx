import { cabinPeople } from '../../../calls/group/cabin-state';
import { useSession } from '../../../chats/store';
import type { BareJid } from '../../../common/jid';
import { givenName } from '../../../common/text';
import { Button } from '../../../kit/Button';
import { ownNick } from '../../../messaging/rooms/own-presence';
import { Icon, type IconName } from '../../../visuals/icons';
import { useFacts } from '../../facts';
import { useFilm } from '../../film/store';
import { musicRoomManager } from '../../session/manager';
import { useCabinMember, useCabinNames } from '../../session/members';
import { attempt } from '../../ui/attempt';
import { useScreens } from '../state';
import './ScreenNews.css';

interface ScreenNewsProps {
  room: BareJid;
  /** Leads to what the cabin watches, where that isn't in sight. */
  onFilm?: () => void;
}

/** What goes on beside what the user looks at: the own screen, those of others, and the film. */
export function ScreenNews({ room, onFilm }: ScreenNewsProps) {
  const isSharing = useScreens((screens) => screens.isSharing);
  const watched = useScreens((screens) => screens.watched?.nick);
  const sharers = useFacts(() =>
    [...cabinPeople(room)].flatMap(([nick, { screen }]) =>
      screen && nick !== ownNick(room) ? nick : [],
    ),
  ).filter((nick) => nick !== watched);
  const film = useFilm(({ state }) => state?.title ?? null);
  const isFilmHidden = film !== null && onFilm !== undefined;
  if (!isSharing && sharers.length === 0 && !isFilmHidden) return null;
  return (
    <div className="screen-news">
      {isSharing && <OwnScreen />}
      {sharers.map((nick) => (
        <ScreenOffer key={nick} nick={nick} />
      ))}
      {isFilmHidden && (
        <Offer icon="video" text={`В каюте фильм «${givenName(film)}»`} onClick={onFilm} />
      )}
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
  const watch = () => void attempt(() => musicRoomManager.screens?.watch(nick));
  return <Offer icon="monitor" text={text} onClick={watch} />;
}

function Offer({ icon, text, onClick }: { icon: IconName; text: string; onClick: () => void }) {
  return (
    <button type="button" aria-label={`${text} · Смотреть`} onClick={onClick}>
      <Icon name={icon} />
      <span>{text}</span>
      <b>Смотреть</b>
    </button>
  );
}
