import { afterEach, expect, it } from 'vitest';
import { cdp } from 'vitest/browser';
import { useSession } from '../chats/store';
import { composeIceServers } from '../media/peer/ice-servers';
import { leaveMuc } from '../messaging/rooms/join';
import { resolveBackupGate, useBackupGate } from '../omemo/backup-gate';
import { useStorageTrouble } from '../platform/page-storage';
import { useSettings } from '../platform/settings';
import { setGuestMode } from '../services/guest-mode';
import { selfCheckText } from '../services/self-check/report';
import { runSelfCheck } from '../services/self-check/self-check';
import { connectXmpp } from '../session/connection';
import { householdAccounts, startServer } from '../session/testing';
import { createMucRoom, leave, logIn, startClient } from './testing/client';

startClient();

afterEach(async () => {
  await leave();
  useSettings.getState().patch({ turnHost: '', turnUser: '', turnPassword: '' });
});

async function check(name: string) {
  const found = (await runSelfCheck()).find((item) => item.name === name);
  if (!found) throw new Error(`${name} wasn't checked`);
  const { level, detail, advice = '' } = found;
  return `${level}: ${detail} → ${advice}`;
}

it('names what stands between the user and his chats', async () => {
  const server = await startServer({ turn: true });
  const { mama } = await householdAccounts(server);
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
  await connectXmpp(mama);
  await expect.poll(() => useBackupGate.getState().gate).not.toBeNull();
  expect(await check('Шифрование')).toMatch(/^warn: не готово → .*«Что делать»/);
  resolveBackupGate('new');
  await logIn(mama);
  const levels = (await runSelfCheck()).map(({ name, level }) => `${name}: ${level}`);
  expect(levels.slice(0, 7)).toEqual([
    'Связь с сервером: ok',
    'Возобновление сессии: ok',
    'Сервер: ok',
    'Шифрование: ok',
    'Группы: skip',
    'Микрофон и камера: ok',
    'Сервер ретрансляции (TURN): ok',
  ]);

  const room = await createMucRoom('Дача');
  expect(await check('Группы')).toMatch(/^ok: в группах 1 из 1/);
  await leaveMuc(room);
  expect(await check('Группы')).toMatch(/^warn: в группах 0 из 1 → .*Войдите снова/);
  const items = await runSelfCheck();
  expect(items[4]?.chats).toEqual(['Дача']);
  expect(selfCheckText(items)).not.toContain('Дача');
  await items[4]?.button?.press();
  expect(await check('Группы')).toMatch(/^ok: в группах 1 из 1/);

  await server.stopProsody('SIGKILL');
  await expect.poll(() => useSession.getState().conn).not.toBe('online');
  expect(await check('Связь с сервером')).toMatch(/^bad: .* → Проверьте интернет/);
  expect(await check('Группы')).toMatch(/^skip/);
  expect(await check('Сервер ретрансляции (TURN)')).toMatch(/^skip/);

  await server.startProsody();
  await server.addAccount(mama.user, 'changed on another device');
  await expect.poll(() => useSession.getState().jid, { timeout: 40_000 }).toBeNull();
  expect(await check('Связь с сервером')).toMatch(/^bad: .*логин или пароль → Войдите заново/);
});

it('finds out that a line has died without a word', async () => {
  const server = await startServer();
  const { mama } = await householdAccounts(server);
  const link = await server.openLink();
  await logIn({ ...mama, wsUrl: link.wsUrl });
  await link.freeze();
  expect(useSession.getState().conn).toBe('online');
  const found = await runSelfCheck();
  expect(found[0]).toMatchObject({ name: 'Связь с сервером', level: 'bad' });
  expect(found.find(({ name }) => name.includes('TURN'))?.level).toBe('skip');
});

it('tells a missing relay from one that is closed or refuses', async () => {
  const other = await startServer({ turn: true });
  const { papa } = await householdAccounts(other);
  await logIn(papa);
  const relay = (await composeIceServers()).find(({ urls }) => /^turn:.*tcp$/.test(String(urls)));
  await leave();

  const { mama } = await householdAccounts();
  await logIn(mama);
  const name = 'Сервер ретрансляции (TURN)';
  expect(await check(name)).toMatch(/^bad: в списке нет ни одного TURN → .*Расширенные/);
  const use = (turnHost: unknown, turnPassword = 'wrong') =>
    useSettings.getState().patch({
      turnHost: String(turnHost),
      turnUser: relay?.username,
      turnPassword,
    });
  use(relay?.urls, relay?.credential);
  expect(await check(name)).toMatch(/^ok: адрес через TURN получен/);
  use(relay?.urls);
  expect(await check(name)).toMatch(/^bad: реле не приняло логин и пароль → /);
  use('127.0.0.1:9');
  expect(await check(name)).toMatch(/^bad: реле не ответило за \d с \(нашли: .*\) → /);
});

it('names a refused camera and refused storage, and misses no line for a guest', async () => {
  setGuestMode(true);
  expect((await runSelfCheck()).map(({ name, level }) => `${name}: ${level}`)).toEqual([
    'Аккаунт: skip',
    'Микрофон и камера: ok',
    'Память устройства: ok',
  ]);
  await setPermission('camera', 'denied');
  expect(await check('Микрофон и камера')).toMatch(/^warn: доступ к камере запрещён/);
  await setPermission('camera', 'granted');
  useStorageTrouble.setState({ trouble: 'refused' });
  expect(await check('Память устройства')).toMatch(
    /^bad: .* → Ключи, переписка и заметки пропадут/,
  );
  useStorageTrouble.setState({ trouble: null });
  setGuestMode(false);
});

it.each([
  ['denied', /^bad: запрещены → Разрешите .* этой странице/],
  ['prompt', /^warn: .* → Нажмите «Тест»/],
  ['granted', /^ok: разрешены/],
] as const)('knows that notifications are %s', async (setting, expected) => {
  await setPermission('notifications', setting);
  expect(await check('Уведомления')).toMatch(expected);
});

async function setPermission(name: string, setting: 'denied' | 'prompt' | 'granted') {
  const { targetInfo } = await cdp().send('Target.getTargetInfo');
  const { browserContextId } = targetInfo;
  await cdp().send('Browser.setPermission', { permission: { name }, setting, browserContextId });
}
