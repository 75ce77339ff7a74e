// For tests only: accounts and servers of the real kind.
import { xml } from '../chats/stanza';
import { type BareJid, bareJid } from '../common/jid';
import { callHousehold } from '../platform/testing/servers';
import { createXmppClient, type XmppClient } from './client';
import { ROSTER_NS } from './roster';

export interface TestAccount {
  user: string;
  password: string;
  domain: string;
  jid: BareJid;
  /** Goes into the setting of the server's address. */
  wsUrl: string;
}

interface TestContact {
  jid: string;
  name?: string;
  subscription?: 'both' | 'to' | 'from' | 'none';
}

/** A Prosody of its own or, from `sharedServer`, the one that all tests of a run use. */
export interface TestServer {
  domain: string;
  wsUrl: string;
  /** The same without encryption. */
  plainWsUrl: string;
  addAccount(user: string, password: string): Promise<void>;
  /** Puts contacts on the roster of `user`; a client that is online gets the push. */
  addContacts(user: string, contacts: TestContact[]): Promise<void>;
  /** A hibernating session has lost its line and waits to be resumed. */
  sessions(user: string): Promise<{ resource: string; hibernating: boolean }[]>;
  /** Ends the account's sessions with a stream error, "undefined-condition" unless named. */
  closeSessions(user: string, condition?: string): Promise<number>;
  /** Everybody is on everybody's list, and in a chat that nobody owns. Gives the chat's address. */
  addCircle(title: string, people: { user: string; name: string }[]): Promise<string>;
  /** What is too old for the server after so many days is gone. */
  cleanUpAfter(days: number): Promise<void>;
  /** Delivers a stanza to an account of this server, from whatever address the stanza names. */
  deliver(xml: string): Promise<void>;
  /** A road to this server that can be cut, delayed and listened to. */
  openLink(options?: { latencyMs?: number; record?: boolean }): Promise<TestLink>;
  /** 'SIGTERM' says goodbye to the clients, 'SIGKILL' doesn't. The data stays. */
  stopProsody(signal?: 'SIGTERM' | 'SIGKILL'): Promise<void>;
  /** The same server again, at the same address. */
  startProsody(): Promise<void>;
  /** Of `turn`: it dies with all that it carries, and another one stands in its place at once. */
  replaceRelay(): Promise<void>;
  /** Not needed: what still runs after the last test is ended then. */
  stop(): Promise<void>;
}

export interface TestLink {
  wsUrl: string;
  /** Every connection is reset, and new ones are refused until `restore`. */
  cut(): Promise<void>;
  /** The cable is pulled: nothing arrives any more, or nothing of one side, and nobody is told. */
  freeze(from?: 'client' | 'server'): Promise<void>;
  restore(): Promise<void>;
  /** The device has another address now: what it had open is silent for good, and nobody is told. */
  move(): Promise<void>;
  /** The round trip that this link adds. */
  setLatency(ms: number): Promise<void>;
  /** With `record`: every WebSocket message so far, as it was written. */
  heard(): Promise<{ from: 'client' | 'server'; text: string }[]>;
  close(): Promise<void>;
}

interface ServerKind {
  turn?: boolean;
  maxFileBytes?: number;
  isFrugal?: boolean;
  masterPassword?: string;
  without?: string[];
}

/** A server that this test may stop, restart and fill. Takes a quarter of a second. */
export async function startServer(options: ServerKind = {}): Promise<TestServer> {
  return (await callHousehold(null, 'start', options)) as TestServer;
}

/** The server that all tests of this run share. Leave it running. */
export async function sharedServer(): Promise<TestServer> {
  return (await callHousehold(null, 'shared')) as TestServer;
}

/** New accounts: mama and papa have each other on their rosters, the stranger knows nobody. */
export async function householdAccounts(server?: TestServer): Promise<{
  mama: TestAccount;
  papa: TestAccount;
  stranger: TestAccount;
}> {
  const home = server ?? (await sharedServer());
  const [mama, papa, stranger] = await Promise.all([
    addAccount(home, 'mama'),
    addAccount(home, 'papa'),
    addAccount(home, 'stranger'),
  ]);
  await home.addContacts(mama.user, [{ jid: papa.jid, name: 'Папа' }]);
  await home.addContacts(papa.user, [{ jid: mama.jid, name: 'Мама' }]);
  return { mama, papa, stranger };
}

/** Another person's device, online and present. Stop it at the end of the test. */
export async function connectPeer(account: TestAccount, resource = 'phone'): Promise<XmppClient> {
  const { user: username, password, domain, wsUrl: service } = account;
  const peer = createXmppClient({ service, domain, username, password, resource });
  await peer.start();
  // Without a look at the roster the server keeps changes of subscriptions to itself.
  await peer.iqCaller.request(xml('iq', { type: 'get' }, xml('query', { xmlns: ROSTER_NS })));
  await peer.send(xml('presence'));
  return peer;
}

async function addAccount(server: TestServer, name: string): Promise<TestAccount> {
  const user = `${name}-${crypto.randomUUID().slice(0, 8)}`;
  const password = crypto.randomUUID();
  await server.addAccount(user, password);
  const { domain, wsUrl } = server;
  return { user, password, domain, jid: bareJid(`${user}@${domain}`), wsUrl };
}
