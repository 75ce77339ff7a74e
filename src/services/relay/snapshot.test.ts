/*
 * Checks how the relay code treats what comes from outside: which addresses it accepts, what is
 * left of a report after parsing, and how long an answer may be. The first two parts call pure
 * functions. The last one starts a relay of its own, gives it two reports in turn for the same
 * token, and stops it at the end.
 */
import { expect, it } from 'vitest';
import { startRelay } from '../../platform/testing/servers';
import { fetchSnapshot, relayConfigured } from './relay';
import { parseSnapshot } from './snapshot';

it.each([
  ['https://relay.test/household/ ', true],
  ['http://127.0.0.1:8080', true],
  ['http://localhost/relay', true],
  ['http://relay.test', false],
  ['http://localhost.relay.test', false],
  ['https:///relay', false],
  ['', false],
])('asks "%s": %s', (address, isUsable) => {
  expect(relayConfigured(address)).toBe(isUsable);
});

it('takes of a report what a screen can show', () => {
  // These 24 entries without a label use up the limit on stats, so 'Заказы', the 25th, is cut off
  // before the nameless ones are dropped. The shop therefore ends with an empty list.
  const nameless = Array.from({ length: 24 }, () => ({ value: 'без подписи' }));
  const report = {
    telegram: { id: '7', username: 'm'.repeat(40) },
    services: {
      vpn: {
        stats: [
          { label: 'Гигабайт', value: 12.5 },
          'x',
          { label: 'Линия', value: 'я'.repeat(200) },
        ],
        items: [{ title: 'Месяц', at: '2026-12-01' }, { meta: 'без названия' }],
      },
      shop: { title: 'Магазин', stats: [...nameless, { label: 'Заказы', value: 2 }] },
      Bad_Key: { title: 'x' },
      broken: null,
    },
  };
  expect(parseSnapshot(report)).toEqual({
    telegram: { id: 0, username: 'm'.repeat(32) },
    services: {
      vpn: {
        title: 'vpn',
        stats: [
          { label: 'Гигабайт', value: '12.5' },
          { label: 'Линия', value: 'я'.repeat(120) },
        ],
        items: [{ title: 'Месяц', meta: '', at: '2026-12-01' }],
        bot: '',
        updatedAt: '',
      },
      shop: { title: 'Магазин', stats: [], items: [], bot: '', updatedAt: '' },
    },
    updatedAt: '',
  });
  expect(parseSnapshot([])).toBeNull();
  // Every one of these keys is valid and has a record, so only the limit on services brings 3000
  // down to 24.
  const crowd = Object.fromEntries(Array.from({ length: 3000 }, (_, at) => [`bot-${at}`, {}]));
  expect(Object.keys(parseSnapshot({ services: crowd })?.services ?? {})).toHaveLength(24);
});

it('reads no endless answer', async () => {
  const relay = await startRelay();
  await relay.report('token', { services: { vpn: { title: 'VPN' } } });
  expect(await fetchSnapshot(relay.url, 'token')).toMatchObject({ services: { vpn: {} } });
  // 2 ** 21 characters are twice the bytes that relay.ts reads of an answer.
  await relay.report('token', { services: {}, more: 'x'.repeat(2 ** 21) });
  expect(await fetchSnapshot(relay.url, 'token')).toBeNull();
  await relay.stop();
});
