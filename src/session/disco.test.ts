import { expect, it } from 'vitest';
import { capsHash } from './disco';

it('hashes what a client can do as the standard shows it', async () => {
  const exodus = { category: 'client', type: 'pc', name: 'Exodus 0.9.1' };
  const features = [
    'http://jabber.org/protocol/disco#info',
    'http://jabber.org/protocol/disco#items',
    'http://jabber.org/protocol/muc',
    'http://jabber.org/protocol/caps',
  ];
  expect(await capsHash(exodus, features)).toBe('QgayPKawpkPSDYmwT/WM94uAlu0=');
});
