import { useSession } from '../chats/store';

const TITLE = 'Orvanta';
const MOST_SHOWN = 99;

/** Shows outside the window how many messages are unread, until the returned function is called. */
export function followUnread(): () => void {
  let shown = 0;
  const show = () => {
    const unread = useSession.getState().totalUnread();
    if (unread === shown) return;
    shown = unread;
    showUnread(unread);
  };
  show();
  return useSession.subscribe(({ contacts }, before) => {
    if (contacts !== before.contacts) show();
  });
}

function showUnread(count: number): void {
  const figure = count > MOST_SHOWN ? `${MOST_SHOWN}+` : count;
  document.title = count > 0 ? `(${figure}) ${TITLE}` : TITLE;
  // Only some systems have badges, and of those some refuse.
  const badge = count > 0 ? navigator.setAppBadge?.(count) : navigator.clearAppBadge?.();
  badge?.catch(() => {});
}
