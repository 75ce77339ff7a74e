import type { BareJid } from '../../../common/jid';
import { HelpPopover } from '../../../kit/HelpPopover';
import { CloseButton } from '../../../kit/IconButton';
import { ModalCard } from '../../../kit/ModalCard';
import { useCabinRow, useCabinRows } from '../../directory/rows';
import { CabinPort } from '../../ui/CabinPort';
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
                void visitCabin(room, 'tunora');
              }}
            />
          </li>
        ))}
      </ul>
    </ModalCard>
  );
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
