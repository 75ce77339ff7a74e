import { afterEach, expect, it } from 'vitest';
import { installSubstitutes } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import type { SaveFileRequest } from '../../common/bridge';
import { bareJid } from '../../common/jid';
import { appLog } from '../../platform/log';
import { buildChatLogDump, chatLogFileName, exportChatLog } from './chat-log';

const ME = bareJid('anna@household.test');
const PAPA = bareJid('papa@household.test');

afterEach(() => {
  installSubstitutes({});
  useSession.getState().reset();
  document.body.replaceChildren();
});

function fillChat() {
  const session = useSession.getState();
  session.setOnline(`${ME}/desk`);
  session.setContacts([{ jid: PAPA, name: 'Папа' }]);
  const body = 'Пароль от сейфа 4711';
  session.addMessage({ id: 'm1', from: PAPA, to: ME, body, ts: 1, mine: false, encrypted: true });
  appLog.clear();
  appLog.info('roster', 'presence', { from: `${PAPA}/phone` });
  appLog.info('roster', 'presence', { from: 'stranger@household.test' });
}

it('tells what happened in a chat, but not what was said', () => {
  fillChat();
  const dump = buildChatLogDump(bareJid(`${PAPA}/phone`));
  expect(dump).toContain('contact: Папа kind=-\nconn: online\nmessages in chat: 1');
  expect(dump).toContain(
    '1970-01-01T00:00:00.001Z | in | m1 | kind=text | mime=- | chars=20 | e2ee',
  );
  expect(dump).toContain(`[info] [roster] presence {"from":"${PAPA}/phone"}`);
  expect(dump).not.toMatch(/4711|stranger/);
});

it('saves the log as a file, and names it so that every system takes it', async () => {
  fillChat();
  const saved: SaveFileRequest[] = [];
  installSubstitutes({
    async saveFile(request) {
      saved.push(request);
      return { ok: true, path: 'C:\\log.txt', bytes: 1 };
    },
  });
  await exportChatLog(PAPA);
  expect(document.querySelector('.toast-text')?.textContent).toBe(
    'Лог сохранён. Пришлите этот файл.',
  );
  expect(saved[0]?.mime).toBe('text/plain');
  const time = new Date('2024-05-15T12:30:45.678Z');
  expect(chatLogFileName(bareJid('Дядя Боря@дом.рф/x'), time)).toBe(
    'orvanta-log-_@_._-2024-05-15T12-30-45.txt',
  );
});
