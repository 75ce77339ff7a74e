import { useSession } from '../../chats/store';
import { Button } from '../../kit/Button';
import { FetchedScene } from '../../kit/FetchedScene';
import { HelpPopover } from '../../kit/HelpPopover';
import { IconButton } from '../../kit/IconButton';
import { useCabinRows, useVoiceCount } from '../directory/rows';
import { useCabins } from '../directory/state';
import { type CabinDraft, CabinForm } from './CabinForm';
import { CabinPort } from './CabinPort';
import { CabinRowButton } from './CabinRowButton';
import { CABIN_HELP_TEXT, cabinCountText, cabinVoiceSummary } from './cabin-texts';
import { takeFocus } from './take-focus';
import './CabinList.css';

interface CabinListProps {
  draft: CabinDraft;
  onDraft: (change: Partial<CabinDraft>) => void;
}

/** The doors to the user's cabins. Where people talk, there is light behind the port. */
export function CabinList({ draft, onDraft }: CabinListProps) {
  const rooms = useCabinRows();
  return (
    <section className="cabins">
      <header>
        <h2 ref={takeFocus} tabIndex={-1}>
          Dezad
        </h2>
        <IconButton
          icon="plus"
          title="Новая каюта"
          aria-expanded={draft.isOpen}
          onClick={() => onDraft({ isOpen: !draft.isOpen })}
        />
        <HelpPopover title="Как устроен Dezad">{CABIN_HELP_TEXT}</HelpPopover>
      </header>
      <CabinHero />
      {draft.isOpen && <CabinForm draft={draft} onChange={onDraft} />}
      {rooms.length > 0 ? (
        <ul aria-label="Каюты">
          {rooms.map((room) => (
            <li key={room}>
              <CabinRowButton room={room} />
            </li>
          ))}
        </ul>
      ) : (
        !draft.isOpen && <NoCabins onMake={() => onDraft({ isOpen: true })} />
      )}
    </section>
  );
}

function CabinHero() {
  const rooms = useCabinRows();
  const isLoaded = useCabins((list) => list.isLoaded);
  const isOnline = useSession(({ conn }) => conn === 'online');
  const inVoice = useVoiceCount();
  const waiting = isOnline ? 'Ищем каюты…' : 'Нет связи';
  const none = isLoaded ? 'Кают пока нет' : waiting;
  return (
    <div className="cabins-hero" aria-hidden>
      <FetchedScene kind="orbits" />
      <b>{rooms.length > 0 ? cabinCountText(rooms.length) : none}</b>
      {rooms.length > 0 && <small>{cabinVoiceSummary(inVoice)}</small>}
    </div>
  );
}

function NoCabins({ onMake }: { onMake: () => void }) {
  const isLoaded = useCabins((list) => list.isLoaded);
  const isOnline = useSession(({ conn }) => conn === 'online');
  const waiting = isOnline ? 'Ищем каюты…' : 'Нет связи – каюты появятся после подключения';
  return (
    <div className="cabins-none">
      <CabinPort count={0} />
      <p role="status">{isLoaded ? 'Кают пока нет. Создайте первую – и зовите своих.' : waiting}</p>
      {isLoaded && (
        <Button kind="primary" icon="plus" onClick={onMake}>
          Создать каюту
        </Button>
      )}
    </div>
  );
}
