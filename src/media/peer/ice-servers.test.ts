import { afterEach, expect, it, vi } from 'vitest';
import { useSettings } from '../../platform/settings';
import { closeCurrentClient } from '../../session/current-client';
import { setDomain, setXmpp } from '../../session/runtime';
import { connectPeer, householdAccounts, startServer } from '../../session/testing';
import { MediaEngine } from './engine';
import { findAddresses, runIceDiagnostics } from './ice-check';
import {
  buildIceServers,
  composeIceServers,
  hasTurn,
  type IceServer,
  sanitizeIceServers,
  shareIceServers,
} from './ice-servers';

const LOGIN = { username: 'mama', credential: 'secret' };

afterEach(async () => {
  await closeCurrentClient();
  useSettings.getState().patch({ turnHost: '', turnUser: '', turnPassword: '' });
});

it.each<[string, IceServer[], IceServer[]]>([
  [
    'splits STUN and TURN, and trims the login',
    [{ urls: ['turn:a:1', 'stun:a:1'], username: ' mama ', credential: ' secret ' }],
    [{ urls: 'stun:a:1' }, { urls: 'turn:a:1', ...LOGIN }],
  ],
  [
    'drops what no browser could use, and what would make it refuse the whole list',
    [
      { urls: ['', 'STUN:a:1', 'stun:a b', 'turn:a:1?transport=dtls', 'turns:[::1]:2'], ...LOGIN },
      { urls: ['stun:a:0', 'stun:a|b', 'turn:a:65536', 'turn:a:65535'], ...LOGIN },
      { urls: 'turn:a:1', username: 'm'.repeat(510), credential: 'secret' },
    ],
    [
      { urls: 'turns:[::1]:2', ...LOGIN },
      { urls: 'turn:a:65535', ...LOGIN },
    ],
  ],
  [
    'falls back to the public servers',
    [{ urls: 'turn:a:1', username: ' ', credential: 'secret' }],
    buildIceServers(),
  ],
])('%s', (_name, given, expected) => {
  const servers = sanitizeIceServers(given);
  expect(servers).toEqual(expected);
  new RTCPeerConnection({ iceServers: servers }).close();
});

it('finds the relay that the server offers, and tells it from a refused login', async () => {
  const share = shareIceServers();
  expect(hasTurn(await share())).toBe(false);
  const server = await startServer({ turn: true });
  const { mama } = await householdAccounts(server);
  setXmpp(await connectPeer(mama));
  setDomain(mama.domain);

  const servers = await composeIceServers();
  expect(servers.slice(-2)).toEqual(sanitizeIceServers(buildIceServers()));
  const { relay, verdict } = await runIceDiagnostics(servers);
  expect(relay).toBeGreaterThan(0);
  expect(verdict).toContain('TURN отвечает');
  // Others who begin a little later have it as well.
  const soon = performance.now() + 6000;
  vi.spyOn(performance, 'now').mockReturnValue(soon);
  expect(hasTurn(await share())).toBe(true);
  vi.restoreAllMocks();
  // A call that begins with it needs no second message, unless the machine is busy.
  const offer = async () => {
    const engine = new MediaEngine({ iceServers: servers });
    engine.pc.addTransceiver('audio');
    return engine.createOffer().finally(() => engine.close());
  };
  await expect.poll(offer).toContain('typ relay');

  const forged = servers.map((entry) =>
    entry.credential ? { ...entry, credential: 'wrong' } : entry,
  );
  const findings = await findAddresses(forged);
  expect(findings).toMatchObject({ isLoginRefused: true });
  expect(findings.types).not.toContain('relay');
});

it.each([
  [
    'relay.test',
    [
      'turn:relay.test:3478?transport=udp',
      'turn:relay.test:3478?transport=tcp',
      'turns:relay.test:5349?transport=tcp',
    ],
  ],
  [' 10.0.0.2:99', ['turn:10.0.0.2:99?transport=udp', 'turn:10.0.0.2:99?transport=tcp']],
  [
    'fe80::2',
    [
      'turn:[fe80::2]:3478?transport=udp',
      'turn:[fe80::2]:3478?transport=tcp',
      'turns:[fe80::2]:5349?transport=tcp',
    ],
  ],
  ['turns:relay.test:443', ['turns:relay.test:443']],
  ['my relay', []],
])('gives every connection the relay of the settings: %j', async (turnHost, urls) => {
  useSettings.getState().patch({ turnHost, turnUser: 'mama', turnPassword: 'secret' });
  const relays = (await composeIceServers()).filter(({ credential }) => credential === 'secret');
  expect(relays.flatMap((relay) => relay.urls)).toEqual(urls);
});
