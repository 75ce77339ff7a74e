import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { AppShell } from './AppShell';

it('shows what is unread at the button that leads there, and cabins have one of their own', async () => {
  const session = useSession.getState();
  session.setOnline('anna@household.test/desk');
  session.setContacts([
    { jid: bareJid('papa@household.test'), name: 'Папа', unread: 2 },
    { jid: bareJid('music-1@groups.household.test'), name: 'Гостиная', kind: 'group', unread: 1 },
  ]);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<AppShell />);
  const places = page.getByRole('navigation', { name: 'Разделы' });
  for (const name of ['Чаты, непрочитанных: 2', 'Dezad, непрочитанных: 1']) {
    await expect.element(places.getByRole('button', { name })).toBeInTheDocument();
  }
  root.unmount();
  session.reset();
});
