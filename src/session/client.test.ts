import { expect, it, vi } from 'vitest';
import { NS, parseXml, xml } from '../chats/stanza';
import { bareJid } from '../common/jid';
import { connectionFailure } from './auth-failure';
import { createXmppClient, StanzaTooLong, type XmppClient } from './client';
import {
  householdAccounts,
  sharedServer,
  startServer,
  type TestAccount,
  type TestLink,
} from './testing';

function makeClient(account: TestAccount, service = account.wsUrl, line?: WebSocket): XmppClient {
  const { domain, user: username, password } = account;
  return createXmppClient({ service, domain, username, password, resource: 'desk', line });
}

async function said(link: TestLink, by: 'client' | 'server') {
  const lines = (await link.heard()).filter(({ from }) => from === by);
  return lines.flatMap(({ text }) => parseXml(text) ?? []);
}

const ping = () => xml('iq', { type: 'get' }, xml('ping', { xmlns: NS.PING }));

it('comes online with stream management and leaves no session behind', async () => {
  const { mama } = await householdAccounts();
  const client = makeClient(mama);
  const events: string[] = [];
  client.on('online', (jid) => events.push(jid));
  client.on('offline', () => events.push('offline'));
  await client.start();
  expect(client.streamManagement).toMatchObject({ enabled: true, id: expect.stringMatching(/.+/) });
  await client.stop();
  await client.stop();
  expect(events).toEqual([`${mama.jid}/desk`, 'offline']);
  const server = await sharedServer();
  expect(await server.sessions(mama.user)).toEqual([]);
});

it('counts every stanza for the server, answers to its own requests too', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink({ record: true });
  const client = makeClient(mama, link.wsUrl);
  await client.start();
  for (let round = 0; round < 3; round++) await client.iqCaller.request(ping());
  await client.stop();

  const fromServer = await said(link, 'server');
  const sinceEnabled = fromServer.slice(fromServer.findIndex((element) => element.is('enabled')));
  const stanzas = sinceEnabled.filter(({ name }) => /^(iq|message|presence)$/.test(name));
  const lastCount = (await said(link, 'client')).findLast((element) => element.is('a'))?.attrs.h;
  expect(stanzas.length).toBeGreaterThanOrEqual(3);
  expect(Number(lastCount)).toBe(stanzas.length);
});

it('tells a refused login from a server that is not there', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  await expect(makeClient({ ...mama, password: 'Пароль' }).start()).rejects.toMatchObject({
    name: 'SASLError',
    condition: 'not-authorized',
  });
  await link.cut();
  await expect(makeClient(mama, link.wsUrl).start()).rejects.toThrow('Нет связи с сервером');
});

it.each([
  ['saslauth', 'no_mechanism'],
  ['consider_websocket_secure', 'line_not_trusted'],
])('knows at once that it can’t log in without %s', async (missing, code) => {
  const server = await startServer({ without: [missing] });
  const { mama } = await householdAccounts(server);
  const refused = makeClient(mama, server.plainWsUrl).start().catch(connectionFailure);
  expect(await refused).toMatchObject({ code });
});

it('logs in with letters of any alphabet, also over an open line', async () => {
  const server = await startServer();
  const { domain } = server;
  const jid = bareJid(`бабушка@${domain}`);
  const account = { user: 'бабушка', password: 'пирог с вишней €', domain, jid };
  await server.addAccount(account.user, account.password);
  for (const wsUrl of [server.wsUrl, server.plainWsUrl]) {
    const client = makeClient({ ...account, wsUrl });
    await client.start();
    await client.stop();
  }
});

it('is nobody but who has logged in, whatever the server says', async () => {
  const { mama, stranger } = await householdAccounts();
  const listen = WebSocket.prototype.addEventListener;
  vi.spyOn(WebSocket.prototype, 'addEventListener').mockImplementation(function (
    this: WebSocket,
    type: string,
    listener: EventListenerOrEventListenerObject,
  ) {
    const lie = ({ data }: MessageEvent) => {
      const text = String(data).replace(`<jid>${mama.jid}`, `<jid>${stranger.jid}`);
      if (typeof listener === 'function') listener(new MessageEvent('message', { data: text }));
    };
    listen.call(this, type, type === 'message' ? (lie as EventListener) : listener);
  });
  const client = makeClient(mama);
  const online = vi.fn();
  client.on('online', online);
  await expect(client.start()).rejects.toMatchObject({ code: 'wrong_account' });
  expect(online).not.toHaveBeenCalled();
  vi.restoreAllMocks();
});

it('fails what waits for an answer as soon as the line breaks', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  const client = makeClient(mama, link.wsUrl);
  const offline = vi.fn();
  client.on('offline', offline);
  await client.start();
  await link.freeze();
  const failed = expect(client.iqCaller.request(ping())).rejects.toThrow('Нет связи с сервером');
  await link.cut();
  await failed;
  await expect(client.send(xml('presence'))).rejects.toThrow('Нет связи с сервером');
  await vi.waitFor(() => expect(offline).toHaveBeenCalledOnce());
});

it('knows which stanzas the server has taken when the line breaks', async () => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  const client = makeClient(mama, link.wsUrl);
  await client.start();
  const send = async () => {
    const message = xml('message', { type: 'chat', to: papa.jid }, xml('body', null, 'привет'));
    const isTaken = client.isTaken(message);
    await client.send(message);
    return { isTaken };
  };
  expect(await (await send()).isTaken).toBe(true);
  await link.freeze();
  const { isTaken } = await send();
  await link.cut();
  expect(await isTaken).toBe(false);
});

it('refuses what would break the line, counted as it is written', async () => {
  const { mama, papa } = await householdAccounts();
  // Straight to the server: the recorded link joins the frames of a long message.
  const client = makeClient(mama);
  const offline = vi.fn();
  client.on('offline', offline);
  await client.start();
  const attrs = { type: 'chat', to: papa.jid };
  for (const text of ['я'.repeat(33_000), '&'.repeat(13_500), 'a'.repeat(140_000)]) {
    const message = xml('message', attrs, xml('body', null, text));
    const isTaken = client.isTaken(message);
    await expect(client.send(message)).rejects.toBeInstanceOf(StanzaTooLong);
    expect(await isTaken).toBe(false);
    const question = xml('iq', { type: 'get' }, xml('ping', { xmlns: NS.PING }, text));
    await expect(client.iqCaller.request(question)).rejects.toBeInstanceOf(StanzaTooLong);
  }
  const longest = xml('message', attrs, xml('body', null, 'я'.repeat(32_000)));
  const isTaken = client.isTaken(longest);
  await client.send(longest);
  expect(await isTaken).toBe(true);
  await client.iqCaller.request(ping());
  expect(offline).not.toHaveBeenCalled();
  await client.stop();
});

it('hears how far the server is while much is on its way', async () => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink({ record: true });
  const client = makeClient(mama, link.wsUrl);
  await client.start();
  const body = 'x'.repeat(5000);
  for (let count = 0; count < 20; count++) {
    await client.send(xml('message', { to: papa.jid }, xml('body', null, body)));
  }
  await client.iqCaller.request(ping());
  expect(client.lastTakenAt()).toBeGreaterThan(0);
  const names = (await said(link, 'client')).map(({ name }) => name);
  expect(names.indexOf('r')).toBeLessThan(names.lastIndexOf('message'));
  await client.stop();
});

it('says at once that it has ended, however long a dead line holds up the goodbye', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  const client = makeClient(mama, link.wsUrl);
  const offline = vi.fn();
  client.on('offline', offline);
  await client.start();
  await link.freeze();
  const stopped = client.stop();
  expect(offline).toHaveBeenCalledOnce();
  await stopped;
  expect(offline).toHaveBeenCalledOnce();
});

it('gives up soon on an open line whose network has gone', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  const line = new WebSocket(link.wsUrl, 'xmpp');
  await new Promise((resolve) => line.addEventListener('open', resolve));
  await link.move();
  await expect(makeClient(mama, link.wsUrl, line).start()).rejects.toThrow('Сервер не отвечает');
}, 15_000);

it('comes online whoever asks something meanwhile', async () => {
  const { mama } = await householdAccounts();
  const client = makeClient(mama);
  const asking = setInterval(() => client.iqCaller.request(ping()).catch(() => {}), 1);
  await client.start().finally(() => clearInterval(asking));
  await client.stop();
});

it('can be stopped in the middle of its start', async () => {
  const { mama } = await householdAccounts();
  const client = makeClient(mama);
  const started = client.start();
  await Promise.all([expect(started).rejects.toThrow('Нет связи с сервером'), client.stop()]);
  const server = await sharedServer();
  expect(await server.sessions(mama.user)).toEqual([]);
});
