import { expect, it } from 'vitest';
import { chooseMechanism } from './mechanism';

const ACCOUNT = { username: 'mama', password: 'secret' };
const GUEST = { username: '', password: '' };
const SAFE = 'wss://household.test/xmpp-websocket';
const OPEN = 'ws://household.test/xmpp-websocket';

it.each([
  ['PLAIN', ['SCRAM-SHA-1', 'PLAIN'], ACCOUNT, SAFE],
  ['SCRAM-SHA-1', ['SCRAM-SHA-1'], ACCOUNT, SAFE],
  ['SCRAM-SHA-256', ['SCRAM-SHA-256'], ACCOUNT, SAFE],
  ['SCRAM-SHA-1', ['PLAIN', 'SCRAM-SHA-1'], ACCOUNT, OPEN],
  ['PLAIN', ['PLAIN'], ACCOUNT, OPEN],
  ['PLAIN', ['PLAIN', 'SCRAM-SHA-1'], ACCOUNT, 'ws://127.0.0.1:5280/ws'],
  ['PLAIN', ['PLAIN', 'SCRAM-SHA-1'], ACCOUNT, 'ws://[::1]:5280/ws'],
  ['SCRAM-SHA-1', ['ANONYMOUS', 'SCRAM-SHA-1'], ACCOUNT, SAFE],
  ['ANONYMOUS', ['PLAIN', 'ANONYMOUS'], GUEST, SAFE],
])('logs in by %s when the server offers %j', (name, offered, credentials, service) => {
  expect(chooseMechanism(offered, credentials, service).name).toBe(name);
});

it.each([
  [['DIGEST-MD5'], 'DIGEST-MD5'],
  [['ANONYMOUS'], 'ANONYMOUS'],
  [[], 'none'],
])('names both sides when %j offers no way in for an account', (offered, server) => {
  expect(() => chooseMechanism(offered, ACCOUNT, SAFE)).toThrow(
    `No compatible mechanism (server: ${server}; client: PLAIN, ANONYMOUS, SCRAM-SHA-1, SCRAM-SHA-256)`,
  );
});
