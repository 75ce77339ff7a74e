import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useChatPrefs } from '../chats/chat-prefs';
import { useSession } from '../chats/store';
import { installHistoryHost } from '../messaging/archive/testing/history-host';
import { logoutXmpp } from '../session/logout';
import { householdAccounts, sharedServer } from '../session/testing';
import { getChatDraft, setChatDraft } from '../ui/composer/drafts';
import { contactOf, leave, logIn, messagesWith, startClient } from './testing/client';

const LIMIT = { timeout: 40_000 };

beforeEach(startClient);
afterEach(leave);

it('shows nobody in the same page what somebody else has written, read or chosen', async () => {
  const { mama, papa, stranger: olya } = await householdAccounts();
  const server = await sharedServer();
  const host = installHistoryHost();
  const seen = () => ({
    bodies: messagesWith(papa).map(({ body }) => body),
    name: useChatPrefs.getState().get(papa.jid).nickname,
    unread: contactOf(papa.jid)?.unread,
    draft: getChatDraft(papa.jid),
  });

  await logIn(mama);
  const attributes = `type="chat" from="${papa.jid}/phone" to="${mama.jid}" id="1"`;
  await server.deliver(`<message ${attributes}><body>Сюрприз для Оли</body></message>`);
  useChatPrefs.getState().setNickname(papa.jid, 'Мой');
  setChatDraft(papa.jid, 'Купила Оле');
  const ofMama = { bodies: ['Сюрприз для Оли'], name: 'Мой', unread: 1 };
  await vi.waitFor(() => expect(seen()).toEqual({ ...ofMama, draft: 'Купила Оле' }), LIMIT);
  await logoutXmpp();
  expect(JSON.stringify(localStorage)).not.toContain('Купила Оле');

  await logIn(olya);
  expect(seen()).toEqual({ bodies: [], draft: '' });
  expect(useSession.getState()).toMatchObject({ contacts: [], messages: {} });
  useChatPrefs.getState().setNickname(papa.jid, 'Отец');
  setChatDraft(papa.jid, 'Что подарить маме?');

  // Without a logout what was begun waits for its writer.
  await logIn(mama);
  await vi.waitFor(() => expect(seen()).toEqual({ ...ofMama, draft: '' }), LIMIT);
  await logIn(olya);
  expect(seen()).toEqual({ bodies: [], name: 'Отец', draft: 'Что подарить маме?' });
  expect([...host.files.keys()].every((name) => name.startsWith(mama.jid))).toBe(true);
});
