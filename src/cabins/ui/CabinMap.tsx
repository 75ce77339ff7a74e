import { CloseButton } from '../../kit/IconButton';
import { useEscape } from '../../kit/overlay';
import { PeopleMap } from '../../location/ui/PeopleMap';
import { useFacts } from '../facts';
import { personBehind, readNicks } from '../session/members';
import './CabinMap.css';

/** Where the people of the open cabin are, as far as they show it. */
export function CabinMap({ onClose }: { onClose: () => void }) {
  const people = useFacts(() => [
    ...new Set(readNicks().flatMap((nick) => personBehind(nick) ?? [])),
  ]);
  useEscape(onClose);
  return (
    <section className="cabin-panel cabin-map" aria-label="Кто где">
      <header>
        <b>Кто где</b>
        <CloseButton title="Закрыть карту" onClick={onClose} />
      </header>
      <PeopleMap people={people} />
    </section>
  );
}
