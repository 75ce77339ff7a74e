import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { BuildConfig, DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';
import { getDomain, getXmpp, type XmppClient } from '../../session/runtime';

/** Each of them is asked at the start of every call, whoever they belong to. */
const MOST_OFFERED = 16;
/** Whoever starts a call waits for the answer. */
const DISCOVERY_LIMIT_MS = 10_000;
/** The passwords of relays expire. */
const SHARED_FOR_MS = 5 * 60_000;
/** The line was perhaps too slow for an answer, and some people can't be reached without a relay. */
const SHARED_WITHOUT_RELAY_MS = 5000;

const DEFAULT_STUN_SERVERS = ['stun:stun.cloudflare.com:3478', 'stun:stun.l.google.com:19302'];

// One address that the browser can't read would make it refuse the whole list.
const HOST = String.raw`(\[[\da-fA-F:.]+\]|[\p{L}\p{N}._-]+)(:(?<port>\d{1,5}))?`;
const STUN_URL = new RegExp(`^stuns?:${HOST}$`, 'u');
const TURN_URL = new RegExp(String.raw`^turns?:${HOST}(\?transport=(udp|tcp))?$`, 'u');
const LONGEST_USERNAME = 509;

/** After sanitising, STUN entries have no credentials and TURN entries both. */
export interface IceServer {
  urls: string | string[];
  username?: string;
  credential?: string;
}

interface Credentials {
  username: string;
  credential: string;
}

/**
 * What every peer connection is given: the user's own relay, what the server offers now, and public
 * STUN servers. Ask again for each connection, because the server's passwords expire.
 */
export async function composeIceServers(): Promise<IceServer[]> {
  const client = getXmpp();
  const offered = client ? await fetchIceServers(client, getDomain() || DEFAULT_CHAT_DOMAIN) : [];
  return mergeIceServers(ownRelay(), offered, buildIceServers());
}

/** Gives connections that begin within minutes of each other the same list. */
export function shareIceServers(): () => Promise<IceServer[]> {
  let shared: { until: number; servers: Promise<IceServer[]> } | undefined;
  return () => {
    const now = performance.now();
    if (shared && now < shared.until) return shared.servers;
    const asked = { until: now + SHARED_FOR_MS, servers: composeIceServers() };
    shared = asked;
    void asked.servers.then((servers) => {
      if (!hasTurn(servers)) asked.until = performance.now() + SHARED_WITHOUT_RELAY_MS;
    });
    return asked.servers;
  };
}

/** The public STUN servers and, for who can log in there, the relay that the build names. */
export function buildIceServers(credentials?: Credentials): IceServer[] {
  const servers: IceServer[] = DEFAULT_STUN_SERVERS.map((url) => ({ urls: [url] }));
  const { host } = BuildConfig.turn;
  if (!host || !credentials?.username || !credentials.credential) return servers;
  return [...servers, ...relayEntries(host, credentials)];
}

/** Never empty: in place of nothing come the public STUN servers. */
export function sanitizeIceServers(servers: readonly IceServer[]): IceServer[] {
  const usable: IceServer[] = [];
  for (const { urls, username = '', credential = '' } of servers) {
    const all = [urls].flat();
    const stun = all.filter((url) => isAddress(url, STUN_URL));
    if (stun.length > 0) usable.push({ urls: oneOrAll(stun) });
    const turn = all.filter((url) => isAddress(url, TURN_URL));
    if (turn.length === 0) continue;
    const login = { username: username.trim(), credential: credential.trim() };
    const isUsable = login.credential && login.username.length <= LONGEST_USERNAME;
    if (login.username && isUsable) usable.push({ urls: oneOrAll(turn), ...login });
    else console.warn('[ice] skip turn/turns without username+credential:', turn);
  }
  return usable.length > 0 ? usable : buildIceServers();
}

function isAddress(url: string, pattern: RegExp): boolean {
  const match = pattern.exec(url);
  const port = Number(match?.groups?.port ?? 1);
  return match !== null && port > 0 && port < 65_536;
}

function mergeIceServers(...lists: readonly IceServer[][]): IceServer[] {
  return sanitizeIceServers(lists.flat());
}

export function hasTurn(servers: readonly IceServer[]): boolean {
  return listUrls(servers).some((url) => url.startsWith('turn'));
}

export function listUrls(servers: readonly IceServer[]): string[] {
  return servers.flatMap(({ urls }) => urls);
}

/** The services that a server offers for calls (XEP-0215); empty when it can't be asked. */
async function fetchIceServers(client: XmppClient, domain: string): Promise<IceServer[]> {
  try {
    const id = newStanzaId('disco');
    const question = xml(
      'iq',
      { type: 'get', to: domain, id },
      xml('services', { xmlns: NS.EXTDISCO }),
    );
    const answer = await client.iqCaller.request(question, DISCOVERY_LIMIT_MS);
    const list = answer.getChild('services', NS.EXTDISCO) ?? answer.getChild('services');
    const found = list?.getChildren('service').flatMap(readService) ?? [];
    const servers = sanitizeIceServers(found.slice(0, MOST_OFFERED));
    const summary = servers.map(({ urls, credential }) => ({ urls, hasLogin: !!credential }));
    appLog.info('disco', '[disco] ICE servers:', summary);
    return servers;
  } catch (error) {
    appLog.warn('disco', '[disco] external services failed', error);
    return [];
  }
}

function readService(service: XmlElement): IceServer[] {
  const { host, port, transport = 'udp' } = service.attrs;
  const type = service.attrs.type?.toLowerCase() ?? '';
  if (!host || !/^(stun|turn)s?$/.test(type)) return [];
  const address = `${type}:${bracketed(host)}:${port || (type.endsWith('s') ? '5349' : '3478')}`;
  if (type.startsWith('stun')) return [{ urls: address }];
  const username = service.attrs.username || service.getChildText('username') || '';
  const credential = service.attrs.password || service.getChildText('password') || '';
  if (!username || !credential) {
    appLog.warn('disco', '[disco] turn service without credentials, skip', { host, port });
    return [];
  }
  return [{ urls: `${address}?transport=${transport.toLowerCase()}`, username, credential }];
}

/** The relay from the settings. Who names only a login means the relay of the build. */
function ownRelay(): IceServer[] {
  const { turnHost, turnUser, turnPassword } = useSettings.getState();
  const host = turnHost.trim() || BuildConfig.turn.host;
  if (!host || !turnUser.trim() || !turnPassword.trim()) return [];
  return relayEntries(host, { username: turnUser, credential: turnPassword });
}

/** `host` may also name its port, or be a whole address. */
function relayEntries(host: string, credentials: Credentials): IceServer[] {
  if (/^turns?:/.test(host)) return [{ urls: host, ...credentials }];
  const { port, turnsPort } = BuildConfig.turn;
  const hasPort = /^[^:]+:\d+$|\]:\d+$/.test(host);
  const address = `turn:${hasPort ? host : `${bracketed(host)}:${port}`}`;
  const plain = { urls: [`${address}?transport=udp`, `${address}?transport=tcp`], ...credentials };
  if (hasPort) return [plain];
  const sealed = `turns:${bracketed(host)}:${turnsPort}?transport=tcp`;
  return [plain, { urls: sealed, ...credentials }];
}

/** IPv6 addresses have colons of their own. */
function bracketed(host: string): string {
  return host.includes(':') && !host.startsWith('[') ? `[${host}]` : host;
}

function oneOrAll(urls: string[]): string | string[] {
  const [first, ...others] = urls;
  return first !== undefined && others.length === 0 ? first : urls;
}
