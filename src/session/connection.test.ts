import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import { xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { SavedAccount } from '../common/bridge';
import { useSettings } from '../platform/settings';
import {
  closeBeforeQuit,
  connectXmpp,
  disconnectXmpp,
  doubtLine,
  kickReconnect,
  wakeFromPush,
} from './connection';
import { pingNow } from './keep-alive';
import { logoutXmpp } from './logout';
import { type SessionPlan, sessionPlan } from './plan';
import { announcePresence, enableCarbons } from './presence';
import { loadRoster, takeAvailability, takeSubscriptionPresence } from './roster';
import { getLocalJid, getXmpp } from './runtime';
import {
  householdAccounts,
  sharedServer,
  startServer,
  type TestAccount,
  type TestServer,
} from './testing';

const PLAN: Partial<SessionPlan> = {
  online: [loadRoster, announcePresence, enableCarbons],
  presence: [takeSubscriptionPresence, takeAvailability],
  message: [],
  accountReset: [],
  goodbye: [],
  logout: [],
};

beforeEach(() => {
  // The shortest wait before a reconnect.
  vi.spyOn(Math, 'random').mockReturnValue(0.01);
  Object.assign(sessionPlan, PLAN);
});

afterEach(async () => {
  await disconnectXmpp();
  installSubstitutes({});
  vi.restoreAllMocks();
});

function logIn({ user, password, domain, wsUrl }: TestAccount, overWsUrl = wsUrl): Promise<void> {
  useSettings.getState().patch({ xmppWsUrl: overWsUrl });
  return connectXmpp({ user, password, domain, verified: false });
}

const state = () => useSession.getState();
const names = () => state().contacts.map(({ name }) => name);
const becomes = (conn: string, timeout = 10_000) =>
  vi.waitFor(() => expect(state().conn).toBe(conn), { timeout, interval: 10 });

async function resources(server: TestServer, { user }: TestAccount): Promise<string[]> {
  return (await server.sessions(user)).map(({ resource }) => resource);
}

/** A host that keeps the remembered account in memory, as the real one does in its file. */
function rememberOnHost({ user, password, domain }: TestAccount) {
  const host: { account: SavedAccount | null } = {
    account: { user, password, domain, rememberPassword: true, autoLogin: true },
  };
  installSubstitutes({
    profileLoad: async () => ({ path: '', settings: {}, updatedAt: '', account: host.account }),
    async profileSaveAccount(account) {
      host.account = account;
      return { ok: true, path: '' };
    },
    async profileClearAccount() {
      host.account = null;
      return { ok: true, path: '' };
    },
  });
  return host;
}

it('leaves one session when login, push and network come all at once', async () => {
  const { mama } = await householdAccounts();
  const server = await sharedServer();
  const login = logIn(mama);
  wakeFromPush();
  window.dispatchEvent(new Event('online'));
  void logIn(mama);
  await login;
  kickReconnect('visible');
  await becomes('online');
  expect(await resources(server, mama)).toHaveLength(1);

  expect(await resources(server, mama)).toEqual([getLocalJid()?.split('/')[1]]);
});

it('keeps a line that answers, however often a push comes, and soon renews a dead one', async () => {
  const { mama } = await householdAccounts();
  const server = await sharedServer();
  const link = await server.openLink();
  await logIn(mama, link.wsUrl);
  const client = getXmpp();
  for (let push = 0; push < 5; push++) wakeFromPush();
  await pingNow();
  expect([state().conn, getXmpp()]).toEqual(['online', client]);

  await link.freeze();
  wakeFromPush();
  await becomes('reconnecting', 3_000);
  wakeFromPush();
  await link.restore();
  await becomes('online');
  await vi.waitFor(async () => expect(await resources(server, mama)).toHaveLength(1));
});

it('moves with the device to another network, but leaves a slow or interrupted line alone', async () => {
  const { mama } = await householdAccounts();
  const server = await sharedServer();
  const link = await server.openLink();
  await logIn(mama, link.wsUrl);
  const client = getXmpp();
  await link.setLatency(600);
  await doubtLine();
  await link.setLatency(0);
  await link.freeze();
  setTimeout(link.restore, 1_000);
  await doubtLine();
  expect([state().conn, getXmpp()]).toEqual(['online', client]);

  await link.freeze();
  setTimeout(() => link.move().then(link.restore), 1_000);
  await doubtLine();
  expect(state().conn).toBe('online');
  expect(getXmpp()).not.toBe(client);
  await vi.waitFor(async () => expect(await resources(server, mama)).toHaveLength(1));
});

it('moves on when the network changes once more before the new line is in use', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  await logIn(mama, link.wsUrl);
  const client = getXmpp();
  for (let move = 0; move < 2; move++) {
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    await link.move();
    window.dispatchEvent(new Event('online'));
  }
  await vi.waitFor(() => expect(getXmpp()).not.toBe(client), 4_000);
  await becomes('online', 3_000);
});

it('keeps a busy line when somebody in a call falls silent', async () => {
  const server = await startServer({ isFrugal: true });
  const { mama, papa } = await householdAccounts(server);
  await logIn(mama);
  const client = getXmpp();
  // What the server says after a login would be a sign of life.
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  const text = xml('x', { xmlns: 'urn:test' }, 'a'.repeat(50_000));
  await client?.send(xml('message', { to: papa.jid, type: 'chat' }, text));
  await doubtLine();
  expect(getXmpp()).toBe(client);
});

it('finds a server again that was killed, and one whose line broke', async () => {
  const server = await startServer();
  const { mama } = await householdAccounts(server);
  await logIn(mama);
  await server.stopProsody('SIGKILL');
  await becomes('reconnecting');
  // The user is about to type another address, and the password must not go there yet.
  useSettings.getState().patch({ xmppWsUrl: 'ws://127.0.0.1:9/xmpp' });
  await server.startProsody();
  await becomes('online');
  await vi.waitFor(() => expect(names()).toEqual(['Папа']));
});

it('says in Russian that the login is wrong, and shows no chats without one', async () => {
  const { mama } = await householdAccounts();
  await logIn(mama);
  await vi.waitFor(() => expect(names()).toEqual(['Папа']));
  await expect(logIn({ ...mama, password: 'wrong' })).rejects.toThrow('Неверный логин или пароль');
  const error = 'Неверный логин или пароль';
  expect(state()).toMatchObject({ conn: 'error', error, jid: null, contacts: [] });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const seen: string[] = [];
  const stop = useSession.subscribe(({ conn }) => seen.push(conn));
  kickReconnect();
  await vi.advanceTimersByTimeAsync(10_000);
  stop();
  vi.useRealTimers();
  expect(seen).toEqual([]);
  expect(getXmpp()).toBeNull();
});

it('forgets the remembered account only when it was its password that failed', async () => {
  const { mama, papa } = await householdAccounts();
  const outdated = { ...mama, password: 'before' };
  const host = rememberOnHost(outdated);
  await expect(logIn({ ...papa, password: 'before' })).rejects.toThrow();
  await expect(logIn({ ...mama, password: 'mistyped' })).rejects.toThrow();
  expect(host.account?.user).toBe(mama.user);
  await expect(logIn(outdated)).rejects.toThrow();
  expect(host.account).toBeNull();
});

it('remembers the account at logout, but does not log in by itself', async () => {
  const { mama } = await householdAccounts();
  const host = rememberOnHost(mama);
  const leave = vi.fn();
  Object.assign(sessionPlan, { logout: [() => leave(state().jid)] });
  await logIn(mama);
  await logoutXmpp();
  expect(host.account).toMatchObject({ password: mama.password, autoLogin: false });
  expect(leave).toHaveBeenCalledWith(expect.stringContaining(mama.jid));
  expect(state()).toMatchObject({ conn: 'idle', jid: null, contacts: [] });
  kickReconnect();
  expect(await resources(await sharedServer(), mama)).toEqual([]);
});

it('stays logged out when the device moves to another network during the goodbyes', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  await logIn(mama, link.wsUrl);
  await link.move();
  const moving = doubtLine();
  Object.assign(sessionPlan, { goodbye: [() => moving] });
  await logoutXmpp();
  expect(state().conn).toBe('idle');
});

it('lets a login win that comes while a logout is still being written down', async () => {
  const { mama } = await householdAccounts();
  const host = rememberOnHost(mama);
  await logIn(mama);
  let release = () => {};
  const writing = new Promise<void>((resolve) => {
    release = resolve;
  });
  Object.assign(sessionPlan, { logout: [() => writing] });
  const leaving = logoutXmpp();
  await logIn(mama);
  release();
  await leaving;
  expect(state().conn).toBe('online');
  expect(host.account?.autoLogin).toBe(true);
});

it('leaves no session that only seems alive when the application ends', async () => {
  const { mama } = await householdAccounts();
  await logIn(mama);
  await closeBeforeQuit();
  expect(await (await sharedServer()).sessions(mama.user)).toEqual([]);
});

it('shows a second account nothing of the first', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const server = await sharedServer();
  await logIn(mama);
  await vi.waitFor(() => expect(names()).toEqual(['Папа']));
  const ask = `<presence type="subscribe" from="${stranger.jid}" to="${mama.jid}"/>`;
  await server.deliver(ask);
  await vi.waitFor(() => expect(state().subRequests).toEqual([stranger.jid]));

  // Whatever still arrives for the first account belongs to nobody.
  const late = vi.fn(() => true);
  const goodbye = vi.fn(async () => {
    await getXmpp()?.send(xml('presence', { to: papa.jid, type: 'unavailable' }));
    await server.deliver(
      `<message from="${papa.jid}" to="${mama.jid}"><body>late</body></message>`,
    );
    await server.addContacts(mama.user, [{ jid: stranger.jid, name: 'Late' }]);
  });
  Object.assign(sessionPlan, { message: [late], accountReset: [goodbye] });
  await logIn(stranger);
  await becomes('online');
  expect(goodbye).toHaveBeenCalledOnce();
  expect(late).not.toHaveBeenCalled();
  expect(state()).toMatchObject({ contacts: [], subRequests: [], messages: {} });
  expect(await resources(server, mama)).toEqual([]);
});

type Accounts = Awaited<ReturnType<typeof householdAccounts>>;
interface Held {
  connecting: Promise<void>;
  release(): unknown;
}

/** Connects mama and holds one wait of it. */
const WAITS: Record<string, (accounts: Accounts) => Promise<Held>> = {
  async 'the goodbyes of the account before'({ mama, papa }) {
    await logIn(papa);
    let release = () => {};
    const goodbye = new Promise<void>((resolve) => {
      release = resolve;
    });
    Object.assign(sessionPlan, { accountReset: [() => goodbye] });
    return { connecting: logIn(mama), release };
  },
  async 'the end of the line before'({ mama }) {
    const link = await (await sharedServer()).openLink();
    await logIn(mama, link.wsUrl);
    await link.freeze();
    return { connecting: logIn(mama), release: link.restore };
  },
  async 'the start of the client'({ mama }) {
    const link = await (await sharedServer()).openLink();
    await link.freeze();
    return { connecting: logIn(mama, link.wsUrl), release: link.restore };
  },
};

const HAPPENINGS: Record<
  string,
  { act(accounts: Accounts): Promise<void>; online?: 'mama' | 'stranger' }
> = {
  'the user logs out': { act: logoutXmpp },
  'a newer login comes': { act: ({ mama }) => logIn(mama), online: 'mama' },
  'another account comes': { act: ({ stranger }) => logIn(stranger), online: 'stranger' },
};

const OVERTAKINGS = Object.keys(WAITS).flatMap((wait) =>
  Object.keys(HAPPENINGS).map((happening) => [happening, wait] as const),
);

it.each(OVERTAKINGS)('ends as wished when %s during %s', async (happening, wait) => {
  const accounts = await householdAccounts();
  const server = await sharedServer();
  const held = await WAITS[wait]?.(accounts);
  const { act, online } = HAPPENINGS[happening] ?? {};
  await new Promise((resolve) => setTimeout(resolve, 50));
  const acting = act?.(accounts);
  await new Promise((resolve) => setTimeout(resolve, 50));
  await held?.release();
  await Promise.all([held?.connecting, acting]);

  expect(state().conn).toBe(online ? 'online' : 'idle');
  for (const name of ['mama', 'papa', 'stranger'] as const) {
    const count = name === online ? 1 : 0;
    await vi.waitFor(async () =>
      expect(await resources(server, accounts[name])).toHaveLength(count),
    );
  }
});
