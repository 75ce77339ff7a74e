import type { BareJid } from '../../common/jid';
import { PlanetAvatar } from '../../visuals/avatar';
import { cabinVisibilityText } from '../directory/rooms';
import type { Person } from './own-people';
import './CabinAccessList.css';

interface CabinAccessListProps {
  people: readonly Person[];
  granted: readonly BareJid[];
  /** Whose access is being changed right now. */
  busy?: { has(person: BareJid): boolean };
  /** Said when there is nobody to choose. */
  emptyText: string;
  onToggle: (person: Person, isGranted: boolean) => void;
}

/** Who sees a cabin and may come in. */
export function CabinAccessList(props: CabinAccessListProps) {
  const { people, granted, busy, emptyText, onToggle } = props;
  const names = people.filter(({ jid }) => granted.includes(jid)).map(({ name }) => name);
  return (
    <div className="cabin-access">
      <p>
        <b>{cabinVisibilityText(names)}</b>
        <small>Остальные эту каюту в списке не увидят.</small>
      </p>
      {people.length === 0 && <p>{emptyText}</p>}
      <ul aria-label="Кто видит каюту">
        {people.map((person) => (
          <li key={person.jid}>
            <label>
              <PlanetAvatar name={person.name} jid={person.jid} size={32} />
              <span>{person.name}</span>
              <input
                type="checkbox"
                checked={granted.includes(person.jid)}
                disabled={busy?.has(person.jid)}
                onChange={({ target }) => onToggle(person, target.checked)}
              />
            </label>
          </li>
        ))}
      </ul>
    </div>
  );
}
