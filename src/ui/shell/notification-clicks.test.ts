import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startPhone } from '../../bridge/testing/phone';
import { useSession } from '../../chats/store';
import { followNotificationClicks } from './notification-clicks';

const ME = 'anna@household.test';
const PAPA = 'papa@household.test';

const session = () => useSession.getState();
const settled = () => new Promise((resolve) => setTimeout(resolve, 10));

/** The chat of the notice that was pressed, until the page asks for it. */
let pressed: string;
let phone: ReturnType<typeof startPhone>;
let stop: () => void;

beforeEach(() => {
  pressed = '';
  const takeOpenChat = () => {
    const peer = pressed;
    pressed = '';
    return { peer };
  };
  phone = startPhone({ KeepAlive: { takeOpenChat }, LocalNotifications: {} });
});
afterEach(() => {
  stop();
  session().reset();
  phone.stop();
});

it('opens the chat whose notice has started the app, for the remembered account alone', async () => {
  pressed = PAPA;
  stop = followNotificationClicks();
  await settled();
  session().setConnecting(ME);
  expect(session().activeJid).toBe(PAPA);

  session().reset();
  pressed = PAPA;
  document.dispatchEvent(new Event('visibilitychange'));
  await settled();
  // Somebody has typed a name and a password.
  session().setConnecting();
  session().setOnline('boris@household.test/phone');
  expect(session().activeJid).toBe(null);
});

it('opens the chat whose notice is pressed while the app runs', async () => {
  session().setOnline(`${ME}/phone`);
  stop = followNotificationClicks();
  const press = (detail: unknown) =>
    window.dispatchEvent(new CustomEvent('orvanta-open-chat', { detail }));
  for (const nonsense of ['nobody', 7, null]) press(nonsense);
  await settled();
  expect(session().activeJid).toBe(null);
  press(PAPA);
  await vi.waitFor(() => expect(session().activeJid).toBe(PAPA));
  phone.emit('LocalNotifications', 'localNotificationActionPerformed', {
    notification: { extra: { peerJid: ME } },
  });
  expect(session().activeJid).toBe(ME);
});
