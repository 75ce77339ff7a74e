import { useSession } from '../../chats/store';
import type { ConnState } from '../../chats/types';
import { bareJid, jidLocal } from '../../common/jid';
import { Button } from '../../kit/Button';
import { PlanetAvatar } from '../../visuals/avatar';
import { AssistantLauncher } from '../assistant/AssistantLauncher';
import { AppStatePanel } from './AppStatePanel';
import './PassportScreen.css';

interface PassportScreenProps {
  displayName: string;
  domain: string;
  /** The own JID, or "" for a guest. */
  jid: string;
  onLogout: () => void;
  onSettings: () => void;
}

type ChipState = 'ok' | 'wait' | 'off';

/** Who the user is here, and whether the application is all right. */
export function PassportScreen({ displayName, domain, jid, ...actions }: PassportScreenProps) {
  const conn = useSession((session) => session.conn);
  const [network, networkText] = networkChip(conn);
  // Others reach the account, not this one connection of it.
  const address = bareJid(jid) || domain;
  return (
    <section className="passport" aria-label="Паспорт">
      <article className="passport-card">
        <p className="passport-kicker">ORVANTA · ПАСПОРТ</p>
        <PlanetAvatar name={displayName} jid={address} size={112} />
        <div>
          <h2>{displayName || 'Без имени'}</h2>
          {address && (
            <p className="passport-id" title="Адрес в сети Kinvora">
              <span>ID</span>{' '}
              <b translate="no">
                {jidLocal(address)}
                <wbr />
                {address.slice(jidLocal(address).length)}
              </b>
            </p>
          )}
          <ul className="passport-chips" aria-label="Состояние">
            <li className={`passport-chip ${network}`}>Сеть: {networkText}</li>
          </ul>
        </div>
        <div className="passport-actions">
          <Button kind="primary" icon="settings" onClick={actions.onSettings}>
            Параметры
          </Button>
          <Button onClick={actions.onLogout}>Выйти</Button>
          <AssistantLauncher variant="hero" />
        </div>
      </article>
      <AppStatePanel />
    </section>
  );
}

function networkChip(conn: ConnState): [ChipState, string] {
  switch (conn) {
    case 'online':
      return ['ok', 'на связи'];
    case 'connecting':
    case 'reconnecting':
      return ['wait', 'подключаемся…'];
    default:
      return ['off', 'нет связи'];
  }
}
