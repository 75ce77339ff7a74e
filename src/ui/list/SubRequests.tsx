import { jidLocal } from '../../common/jid';
import { appLog } from '../../platform/log';
import { acceptSubRequest, declineSubRequest } from '../../session/roster';
import { useSession } from '../../session/store';
import { PlanetAvatar } from '../../visuals/avatar';
import './SubRequests.css';

/** People who ask to be contacts. Each stays until it is answered. */
export function SubRequests() {
  const requests = useSession((session) => session.subRequests);
  return requests.map((jid) => (
    <div key={jid} className="sub-request">
      <PlanetAvatar jid={jid} name={jidLocal(jid) || jid} size={46} />
      <p>
        <b>{jidLocal(jid) || jid}</b> хочет добавить вас в контакты
        <small title={jid}>{jid}</small>
      </p>
      <div className="sub-request-answers">
        <button type="button" className="accept" onClick={() => accept(jid)}>
          Принять
        </button>
        <button type="button" onClick={() => decline(jid)}>
          Отклонить
        </button>
      </div>
    </div>
  ));
}

function accept(jid: string): void {
  acceptSubRequest(jid).catch((error) => appLog.warn('roster', 'accept failed', error));
}

function decline(jid: string): void {
  declineSubRequest(jid).catch((error) => appLog.warn('roster', 'decline failed', error));
}
