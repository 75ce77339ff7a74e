import { HelpPopover } from '../../../kit/HelpPopover';
import { CloseButton } from '../../../kit/IconButton';
import { useEscape } from '../../../kit/overlay';
import { canCaptureComputerSound } from '../../computer-sound/capture';
import { YandexMusicCapture } from '../../computer-sound/YandexMusicCapture';
import { cabinName } from '../../directory/names';
import { useOpenCabin } from '../../session/state';
import { useMusic } from '../store';
import { AddMusic } from './AddMusic';
import { NowPlaying } from './NowPlaying';
import { usePeopleNames } from './people-names';
import { useMusicRoom } from './present-song';
import { SongQueue } from './SongQueue';
import { TunoraHelp } from './tunora-texts';
import { Uploads } from './Uploads';
import { Wishes } from './Wishes';
import './TunoraPlayer.css';

/** The music of the open cabin: what plays, what comes, and what people would like to hear. */
export function TunoraPlayer({ onClose }: { onClose: () => void }) {
  const cover = useMusic(({ song }) => (song?.at === 'loaded' ? song.cover : null));
  useEscape(onClose);
  return (
    <section className="cabin-panel tunora" aria-label="Панель Tunora">
      {cover && <img className="tunora-light" src={cover} alt="" />}
      <header>
        <Leader />
        <HelpPopover title="Про Tunora">
          <TunoraHelp />
        </HelpPopover>
        <CloseButton title="Закрыть Tunora" onClick={onClose} />
      </header>
      {canCaptureComputerSound() && <YandexMusicCapture />}
      <div className="tunora-body">
        <NowPlaying />
        <div className="tunora-lists">
          <AddMusic />
          <Uploads />
          <SongQueue />
          <Wishes />
        </div>
      </div>
    </section>
  );
}

function Leader() {
  const room = useMusicRoom();
  const isElsewhere = useOpenCabin(({ cabin }) => cabin?.room !== room);
  const dj = useMusic(({ state, isLeader, isLed }) => (isLed && !isLeader && state?.dj) || '');
  const [name] = usePeopleNames([dj]);
  return (
    <div>
      <b>{room && isElsewhere ? `Tunora · ${cabinName(room)}` : 'Tunora'}</b>
      {dj && (
        <small>{`Tunora ведёт ${name ?? 'другое ваше устройство'}. Пауза и очередь – у любого.`}</small>
      )}
    </div>
  );
}
