import { useCabinMembers } from '../session/members';
import { CabinTile } from './CabinTile';
import './CabinTiles.css';

/** Everybody in the cabin, also those who only look in. */
export function CabinTiles() {
  const nicks = useCabinMembers();
  return (
    <div className="cabin-people">
      <ul aria-label="Кто в каюте">
        {nicks.map((nick) => (
          <CabinTile key={nick} nick={nick} />
        ))}
      </ul>
      {nicks.length === 1 && <p>Пока вы одни. Свои увидят в списке, что в каюте горит свет.</p>}
    </div>
  );
}
