import { MAX_CALL_PARTICIPANTS } from '../../calls/group/cabin-state';
import { useRoomCall } from '../../calls/group/manager';
import { useLiveRoom } from '../../chats/live-rooms';
import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { IconButton } from '../../kit/IconButton';
import { ToggleRow } from '../../kit/SettingsRow';
import { showToast } from '../../kit/toast';
import { UnreadBadge } from '../../kit/UnreadBadge';
import { unreadLabel } from '../../kit/unread-badge';
import { useSettings } from '../../platform/settings';
import { cabinDirectory } from '../directory/directory';
import { useCabinRow } from '../directory/rows';
import { useSpaceHead } from '../directory/space-head';
import { TunoraButton } from '../music/ui/TunoraButton';
import { StageButton } from '../screen/ui/StageButton';
import { musicRoomManager } from '../session/manager';
import type { OpenCabin } from '../session/state';
import { attempt } from './attempt';
import type { CabinPanel } from './open-cabin-view';
import { openChat, useUnreadIn } from './open-chat';
import { takeFocus } from './take-focus';
import './CabinHeader.css';

interface CabinHeaderProps {
  cabin: OpenCabin;
  panel: CabinPanel | null;
  /** The panel's button was pressed. */
  onPanel: (panel: CabinPanel) => void;
  onBack: () => void;
}

export function CabinHeader({ cabin, panel, onPanel, onBack }: CabinHeaderProps) {
  const { room, voice } = cabin;
  const { name, mine } = useCabinRow(room);
  const unread = useUnreadIn(room);
  const callers = useLiveRoom(room, (live) => live.callers.size);
  // Without a line to the server the room is silent, and people talk on.
  const talking = useRoomCall(({ call }) => (call?.room === room ? call.peers.length + 1 : 0));
  return (
    <header className="cabin-header">
      <IconButton
        icon="arrow-left"
        title={voice === 'on' ? 'К списку, разговор идёт' : 'К списку'}
        onClick={onBack}
      />
      <div className="cabin-title">
        <h2 ref={takeFocus} tabIndex={-1} title={name}>
          {name}
        </h2>
        <p>
          {talking || callers} / {MAX_CALL_PARTICIPANTS} в голосе
        </p>
      </div>
      <IconButton
        icon="contact"
        title={mine ? 'Пригласить' : OWNER_INVITES}
        aria-label="Пригласить"
        // A finger sees no title, so the press says why.
        aria-disabled={!mine}
        aria-expanded={panel === 'access'}
        onClick={() => (mine ? onPanel('access') : showToast(OWNER_INVITES))}
      />
      <IconButton
        icon="chat"
        title="Чат каюты"
        aria-label={unreadLabel('Чат каюты', unread)}
        onClick={() => openChat(room)}
      >
        <UnreadBadge count={unread} />
      </IconButton>
      <StageButton isFilmOpen={panel === 'film'} onFilm={() => onPanel('film')} />
      <TunoraButton isOpen={panel === 'tunora'} onClick={() => onPanel('tunora')} />
      <IconButton
        icon="globe"
        title="Карта каюты – кто где"
        aria-label="Карта каюты"
        aria-pressed={panel === 'map'}
        onClick={() => onPanel('map')}
      />
      {/* Whatever is chosen in it closes it. */}
      <HelpPopover key={panel} title="Подробнее о каюте">
        <CabinOptions cabin={cabin} mine={mine} panel={panel} onPanel={onPanel} />
      </HelpPopover>
    </header>
  );
}

const OWNER_INVITES = 'Звать может только создатель каюты';

type CabinOptionsProps = Omit<CabinHeaderProps, 'onBack'> & { mine: boolean };

function CabinOptions({ cabin, mine, panel, onPanel }: CabinOptionsProps) {
  const hidesVideo = useSettings((settings) => settings.cabinHideVideo);
  const listensOnly = useSettings((settings) => settings.cabinListenOnly);
  const isHead = useSpaceHead((head) => head.isActive);
  return (
    <div className="cabin-options">
      <p>← ведёт к списку, разговор идёт. Уйти из каюты – красная «Выйти».</p>
      <p>
        Кнопка монитора – демонстрация или совместный просмотр. Показ экрана идёт отдельно от
        голоса. Телефон может смотреть. Показать свой экран с телефона пока нельзя. В показе есть
        режим «Кино»: 1080p, 30 к/с, со звуком компьютера. DRM даёт чёрный кадр. Звук AC3 и DTS в
        фильме обычно не слышен.
      </p>
      <p>
        Фильм вместе – только свой файл или прямая https-ссылка. Старт на 3 секунды позже, по часам
        Tunora, чтобы у всех совпало. Паузу ставит любой. Пока кто-то буферизует, все видят «Ждём
        всех».
      </p>
      <ToggleRow
        title="Не получать видео"
        checked={hidesVideo}
        onChange={(isOn) => useSettings.getState().patch({ cabinHideVideo: isOn })}
      />
      <ToggleRow
        title="Рация (пробел / зажать)"
        checked={cabin.isPushToTalk}
        onChange={(isOn) => musicRoomManager.setPtt(isOn)}
      />
      <ToggleRow
        title="Входить без микрофона"
        checked={listensOnly}
        onChange={(isOn) => useSettings.getState().patch({ cabinListenOnly: isOn })}
      />
      <Button icon="log" aria-pressed={panel === 'log'} onClick={() => onPanel('log')}>
        Журнал
      </Button>
      {(mine || isHead) && (
        <Button
          kind="danger"
          icon="trash"
          onClick={() => void attempt(() => cabinDirectory.remove(cabin.room))}
        >
          Удалить каюту
        </Button>
      )}
    </div>
  );
}
