import { chatName } from '../../chats/chat-name';
import { linkSessionView, useLinkSession } from '../state';
import { LinkPlaque } from './LinkPlaque';
import { LinkRequest } from './LinkRequest';
import { LinkSessionHost } from './LinkSessionHost';

/** What lies over all screens because of another device. */
export function LinkWindows() {
  const session = useLinkSession();
  switch (linkSessionView(session)) {
    case 'request':
      return session.peer && <LinkRequest peer={session.peer} />;
    case 'plaque':
      return <LinkPlaque />;
    case 'window':
      return (
        <LinkSessionHost title={`Link – ${session.peer ? chatName(session.peer) : 'сеанс'}`} />
      );
    case null:
      return null;
  }
}
