import type { CSSProperties } from 'react';
import { TunoraTile } from '../music/ui/TunoraTile';
import { useCabinMembers } from '../session/members';
import { CabinTile } from './CabinTile';
import './CabinTiles.css';

interface CabinTilesProps {
  /** Pictures of many need all the room there is. */
  isWall?: boolean;
  onTunora: () => void;
}

/** Everybody in the cabin, also those who only look in. */
export function CabinTiles({ isWall = false, onTunora }: CabinTilesProps) {
  const nicks = useCabinMembers();
  return (
    <div className={isWall ? 'cabin-people wall' : 'cabin-people'}>
      <ul aria-label="Кто в каюте" style={wallOf(nicks.length) as CSSProperties}>
        {!isWall && <TunoraTile onClick={onTunora} />}
        {nicks.map((nick) => (
          <CabinTile key={nick} nick={nick} />
        ))}
      </ul>
      {nicks.length === 1 && <p>Пока вы одни. Свои увидят в списке, что в каюте горит свет.</p>}
    </div>
  );
}

/** How many stand side by side, so that everybody is seen at once: in a narrow, a middling and a wide place. */
function wallOf(count: number) {
  return {
    '--narrow': count > 2 ? 2 : 1,
    '--middling': Math.ceil(Math.sqrt(count)),
    '--wide': count > 3 ? Math.ceil(count / 2) : count,
  };
}
