import { type ReactNode, useState } from 'react';
import type { BareJid } from '../../common/jid';
import { CloseButton } from '../../kit/IconButton';
import { errorText } from '../../platform/failure';
import { PlanetAvatar } from '../../visuals/avatar';
import { Icon } from '../../visuals/icons';
import './InvitePanel.css';

interface InvitePanelProps {
  note: string;
  people: readonly { jid: BareJid; name: string }[];
  /** Said when nobody is left. */
  nobody: string;
  /** Said in place of the note while it goes on. */
  busy: string;
  onChoose: (person: BareJid, name: string) => Promise<void>;
  onClose: () => void;
  /** In place of the people. */
  children?: ReactNode;
}

/** Whom the user may bring into the talk that is on. */
export function InvitePanel(props: InvitePanelProps) {
  const { note, people, nobody, busy, onChoose, onClose, children } = props;
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');

  async function choose(person: BareJid, name: string): Promise<void> {
    setBusy(true);
    setError('');
    await onChoose(person, name).catch((failure) => setError(errorText(failure)));
    setBusy(false);
  }

  return (
    <section className="call-invite" aria-label="Добавить участника">
      <header>
        <b>Добавить участника</b>
        <CloseButton title="Закрыть приглашения" disabled={isBusy} onClick={onClose} />
      </header>
      {/* In one place, so that nothing around it moves. */}
      <p role="status">{isBusy ? busy : note}</p>
      {children}
      {!children && people.length === 0 && <p>{nobody}</p>}
      {!children && people.length > 0 && (
        <ul>
          {people.map(({ jid, name }) => (
            <li key={jid}>
              <button type="button" disabled={isBusy} onClick={() => void choose(jid, name)}>
                <PlanetAvatar name={name} jid={jid} size={32} />
                <span>{name}</span>
                <Icon name="plus" size={16} />
              </button>
            </li>
          ))}
        </ul>
      )}
      {error && <p role="alert">{error}</p>}
    </section>
  );
}
