import { type ReactNode, useState } from 'react';
import { useSession } from '../../chats/store';
import { Button } from '../../kit/Button';
import { FetchedScene } from '../../kit/FetchedScene';
import { HelpPopover } from '../../kit/HelpPopover';
import { IconButton } from '../../kit/IconButton';
import { useCabinRows, useHasHidden, useVoiceCount } from '../directory/rows';
import { useCabins } from '../directory/state';
import { TunoraButton } from '../music/ui/TunoraButton';
import { TunoraSheet } from '../music/ui/TunoraSheet';
import { type CabinDraft, CabinForm } from './CabinForm';
import { CabinPort } from './CabinPort';
import { CabinRowButton } from './CabinRowButton';
import { CABIN_HELP_TEXT, cabinCountText, cabinVoiceSummary } from './cabin-texts';
import { useSteadyOrder } from './steady-order';
import { takeFocus } from './take-focus';
import './CabinList.css';

interface CabinListProps {
  draft: CabinDraft;
  onDraft: (change: Partial<CabinDraft>) => void;
  /** Stands above the doors. */
  children?: ReactNode;
}

/** The doors to the user's cabins. Where people talk, there is light behind the port. */
export function CabinList({ draft, onDraft, children }: CabinListProps) {
  const rooms = useCabinRows();
  const [isAsking, setAsking] = useState(false);
  const { shown, events } = useSteadyOrder(rooms);
  return (
    <section className="cabins">
      <header>
        <h2 ref={takeFocus} tabIndex={-1}>
          Dezad
        </h2>
        <TunoraButton isOpen={isAsking} onClick={() => setAsking(true)} />
        <IconButton
          icon="plus"
          title="Новая каюта"
          aria-expanded={draft.isOpen}
          onClick={() => onDraft({ isOpen: !draft.isOpen })}
        />
        <HelpPopover title="Как устроен Dezad">{CABIN_HELP_TEXT}</HelpPopover>
      </header>
      <CabinHero count={rooms.length} />
      {children}
      {draft.isOpen && <CabinForm draft={draft} onChange={onDraft} />}
      {rooms.length > 0 ? (
        <ul aria-label="Каюты" {...events}>
          {shown.map((room) => (
            <li key={room}>
              <CabinRowButton room={room} />
            </li>
          ))}
        </ul>
      ) : (
        !draft.isOpen && <NoCabins onMake={() => onDraft({ isOpen: true })} />
      )}
      {isAsking && <TunoraSheet onClose={() => setAsking(false)} />}
    </section>
  );
}

/** What is said in place of cabins. */
const NO_CABINS = {
  none: ['Кают пока нет', 'Кают пока нет. Создайте первую – и зовите своих.'],
  searching: ['Ищем каюты…', 'Ищем каюты…'],
  offline: ['Нет связи', 'Нет связи – каюты появятся после подключения'],
} as const;

function useAbsence(): keyof typeof NO_CABINS {
  const isLoaded = useCabins((list) => list.isLoaded);
  const isOnline = useSession(({ conn }) => conn === 'online');
  if (isLoaded) return 'none';
  return isOnline ? 'searching' : 'offline';
}

function CabinHero({ count }: { count: number }) {
  const inVoice = useVoiceCount();
  const hasHidden = useHasHidden();
  const isOnline = useSession(({ conn }) => conn === 'online');
  const absence = useAbsence();
  return (
    <div className="cabins-hero" aria-hidden>
      <FetchedScene kind="orbits" />
      <b>{count > 0 ? cabinCountText(count) : NO_CABINS[absence][0]}</b>
      {count > 0 && (
        <small>{isOnline ? cabinVoiceSummary(inVoice, hasHidden) : NO_CABINS.offline[0]}</small>
      )}
    </div>
  );
}

function NoCabins({ onMake }: { onMake: () => void }) {
  const absence = useAbsence();
  return (
    <div className="cabins-none">
      <CabinPort count={0} />
      <p role="status">{NO_CABINS[absence][1]}</p>
      {absence === 'none' && (
        <Button kind="primary" icon="plus" onClick={onMake}>
          Создать каюту
        </Button>
      )}
    </div>
  );
}
