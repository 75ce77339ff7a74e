import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startPhone } from '../../bridge/testing/phone';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import { openChat, useChatView } from '../parts/chat-view';
import { useNavigation } from '../parts/navigation';
import { closeAllOverlays, openOverlay } from '../parts/overlays';
import { AppShell } from './AppShell';
import { handleBackButton, wireBackButton } from './back';

const ROOM = bareJid('family@groups.household.test');

let root: Root;
let phone: ReturnType<typeof startPhone> | undefined;

beforeEach(async () => {
  useSession.getState().setOnline('anna@household.test/desk');
  useSession.getState().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<AppShell />);
  await vi.waitFor(() => expect(document.documentElement.dataset.conn).toBe('online'));
});

afterEach(() => {
  root.unmount();
  closeAllOverlays();
  delete document.documentElement.dataset.conn;
  useSession.getState().reset();
  phone?.stop();
});

function installPhone() {
  const minimizeApp = vi.fn();
  phone = startPhone({ App: { minimizeApp } });
  return minimizeApp;
}

const menu = () => document.querySelector('[role=menu]');

it('closes exactly the top layer with each press', async () => {
  const minimizeApp = installPhone();
  openChat(ROOM);
  useChatView.getState().toggleMembers(true);
  openOverlay('chatMenu', { jid: ROOM, x: 0, y: 0 });
  await vi.waitFor(() => expect(menu()).not.toBeNull());

  handleBackButton();
  await vi.waitFor(() => expect(menu()).toBeNull());
  expect(useChatView.getState().isMembersOpen).toBe(true);

  handleBackButton();
  expect(useChatView.getState().isMembersOpen).toBe(false);
  expect(useSession.getState().activeJid).toBe(ROOM);

  handleBackButton();
  expect(useSession.getState().activeJid).toBeNull();
  expect(minimizeApp).not.toHaveBeenCalled();

  handleBackButton();
  await vi.waitFor(() => expect(minimizeApp).toHaveBeenCalledOnce());
});

it('closes the settings before the screen under them changes', () => {
  installPhone();
  useNavigation.getState().show('vpn');
  useSettings.getState().setOpen(true);
  const seen = Array.from({ length: 4 }, () => {
    handleBackButton();
    return `${useNavigation.getState().screen} ${useSettings.getState().open}`;
  });
  expect(seen).toEqual(['vpn false', 'services false', 'chats false', 'chats false']);
});

it('keeps the browser page open, however often Back is pressed', async () => {
  const goBack = () =>
    new Promise((resolve) => {
      window.addEventListener('popstate', resolve, { once: true });
      history.back();
    });
  wireBackButton();
  useSettings.getState().setOpen(true);
  await goBack();
  expect(useSettings.getState().open).toBe(false);
  openChat(ROOM);
  expect(history.state).toEqual({ orvanta: 'chat', jid: ROOM });
  await goBack();
  expect(useSession.getState().activeJid).toBeNull();
  await goBack();
  expect(history.state).toEqual({ orvanta: 'root' });
});
