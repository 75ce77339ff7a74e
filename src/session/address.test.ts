import { expect, it } from 'vitest';
import { accountJid, buildXmppWsUrl, storedServerAddress } from './address';

const USUAL = 'wss://household.test/xmpp-websocket';

it.each([
  ['', USUAL],
  ['not an address', USUAL],
  ['wss://household.test/elsewhere', USUAL],
  [' wss://chat.household.test/ws ', 'wss://chat.household.test/ws'],
  ['ws://household.test:5280/ws', 'ws://household.test:5280/ws'],
])('with %j configured, the server is at %s', (configured, address) => {
  expect(buildXmppWsUrl(' household.test ', configured)).toBe(address);
});

it('needs a domain', () => {
  expect(buildXmppWsUrl(' ', 'wss://chat.household.test/ws')).toBe('');
});

it('does not take the password for one domain to the server of the domain before', () => {
  const stored = { xmppDomain: 'old.test', xmppWsUrl: 'wss://old.test/xmpp-websocket' };
  expect(storedServerAddress('household.test', stored)).toBe(USUAL);
  const chosen = { xmppDomain: 'old.test', xmppWsUrl: 'wss://hosting.test/xmpp-websocket' };
  expect(storedServerAddress('household.test', chosen)).toBe(chosen.xmppWsUrl);
});

it('names the account that the server of the domain knows', () => {
  expect(accountJid('Mama', 'Household.Test')).toBe('mama@household.test');
  expect(accountJid('Mama@Other.Test', 'household.test')).toBe('mama@household.test');
});
