import type { BareJid } from '../../../common/jid';
import { HelpPopover } from '../../../kit/HelpPopover';
import { CloseButton } from '../../../kit/IconButton';
import { ModalCard } from '../../../kit/ModalCard';
import { askFirst } from '../../../kit/question';
import { cabinName } from '../../directory/names';
import { useCabinRow, useCabinRows } from '../../directory/rows';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import { CabinPort } from '../../ui/CabinPort';
import { openCabinView } from '../../ui/open-cabin-view';
import { visitCabin } from '../../ui/visit-cabin';
import { TunoraHelp } from './tunora-texts';
import './TunoraSheet.css';

/** Asks in which cabin the user wants music, and leads to the player there. */
export function TunoraSheet({ onClose }: { onClose: () => void }) {
  const rooms = useCabinRows();
  return (
    <ModalCard label="Tunora" className="tunora-sheet" onClose={onClose}>
      <header>
        <h2>Где играть Tunora?</h2>
        <HelpPopover title="Про Tunora">
          <TunoraHelp />
        </HelpPopover>
        <CloseButton onClick={onClose} />
      </header>
      {rooms.length === 0 && <p>Кают пока нет. Создайте каюту – Tunora играет в ней.</p>}
      <ul aria-label="Каюты">
        {rooms.map((room) => (
          <li key={room}>
            <Place
              room={room}
              onPick={() => {
                onClose();
                void attempt(() => playIn(room));
              }}
            />
          </li>
        ))}
      </ul>
    </ModalCard>
  );
}

/** Whoever talks in another cabin stays there; everybody else comes in. */
async function playIn(room: BareJid): Promise<void> {
  const { activeRoom, music } = musicRoomManager;
  if (!activeRoom || music?.room === room) {
    await visitCabin(activeRoom ?? room, 'tunora');
    return;
  }
  const question = `Включить Tunora в «${cabinName(room)}»? Голос останется здесь.`;
  if (activeRoom !== room && !(await askFirst(question, 'Включить'))) return;
  try {
    await musicRoomManager.hostCabin(room);
  } finally {
    // Also where somebody else leads it, its music is heard now.
    openCabinView('tunora');
  }
}

function Place({ room, onPick }: { room: BareJid; onPick: () => void }) {
  const { name, inVoice, here } = useCabinRow(room);
  const count = inVoice.length;
  return (
    <button type="button" className={here ? 'cabin-row here' : 'cabin-row'} onClick={onPick}>
      <CabinPort count={count} />
      <span className="cabin-row-names">
        <span>
          <b>{name}</b>
          {here && <i>вы здесь</i>}
        </span>
        <small>{count > 0 ? `${count} в голосе` : 'пусто'}</small>
      </span>
    </button>
  );
}
