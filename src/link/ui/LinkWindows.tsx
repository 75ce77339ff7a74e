import { useEffect } from 'react';
import { chatName } from '../../chats/chat-name';
import { removeToast, showToast } from '../../kit/toast';
import { linkSessionView, useLinkSession } from '../state';
import { LinkPlaque } from './LinkPlaque';
import { LinkRequest } from './LinkRequest';
import { LinkSessionHost } from './LinkSessionHost';

const ENDING = 'link-ending';

/** What lies over all screens because of another device. */
export function LinkWindows() {
  const session = useLinkSession();
  const { phase, note } = session;
  // Its window is gone, and the user may be on any screen. The next session makes it old.
  useEffect(() => {
    if (phase === 'idle' && note) showToast(note, { topic: ENDING, isSecret: true });
    else removeToast(ENDING);
  }, [phase, note]);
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
