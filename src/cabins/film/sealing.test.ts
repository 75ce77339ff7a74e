import { beforeEach, expect, it } from 'vitest';
import { type XmlElement, xml } from '../../chats/stanza';
import { openEnvelope, sealEnvelope, transparentEncryption } from '../../omemo/testing/encryption';
import { actAs, MAMA, OTHER_ROOM, PAPA, ROOM } from '../../signals/household.fixture';
import { CABIN_WATCH_NS } from '../../signals/kinds';
import { createWatchSeals } from './sealing';
import type { WatchNews } from './state';

const SEALED = 'aesgcm://share.test/a#';
/** How far the clock of the film is from that of the server. */
const HOUR_MS = 3_600_000;

const NEWS: WatchNews = {
  state: {
    ...{ rev: 3, by: 'mama', clk: 'olya', url: `${SEALED}${'a'.repeat(88)}`, title: 'Лето' },
    ...{ mime: 'video/mp4', durationMs: 60_000, t0: HOUR_MS - 500.5, pos: 1500 },
    ...{ paused: true, wait: '', isClosed: false, others: { subtitles: 'ru' } },
  },
  at: HOUR_MS,
};

let now = 1_700_000_000_000;
const seals = createWatchSeals(transparentEncryption, () => now);

beforeEach(() => {
  now += 24 * HOUR_MS;
  actAs(MAMA);
});

it('tells the film as all clients read it, once', async () => {
  const sent = await send();
  expect(openEnvelope(sent)).toEqual({
    ...{ v: 1, kind: 'cabin-watch', room: ROOM, sender: 'mama@household.test', issuedAt: now },
    nonce: expect.any(String),
    state: {
      ...{ rev: 3, by: 'mama', url: NEWS.state.url, title: 'Лето', t0: HOUR_MS - 500.5, pos: 1500 },
      ...{ paused: true, durationMs: 60_000, wait: '', clk: 'dj', mime: 'video/mp4' },
      ...{ clock: { by: 'mama', dj: 'olya', at: HOUR_MS }, subtitles: 'ru' },
    },
  });
  actAs(PAPA);
  expect(await seals.openWatchState(sent, '')).toEqual(NEWS);
  await expect(seals.openWatchState(sent, '')).rejects.toThrow('replay');
});

it('reads what says nothing of its clock, and the end of a film', async () => {
  const open = async (state: Record<string, unknown>) => {
    actAs(MAMA);
    const sent = changed(await send(), { clock: undefined, ...state });
    actAs(PAPA);
    return seals.openWatchState(sent, 'papa');
  };
  // Somebody else's film, told once more by a client that compares no clocks.
  const clock = { by: 'olya', dj: 'olya', at: 5 };
  expect(await open({ clock })).toMatchObject({ state: { clk: 'papa' }, at: now });
  const local = await open({ clk: 'local', t0: now - 2000 });
  expect(local).toMatchObject({ state: { clk: '', t0: now - 2000 }, at: now });
  expect(await open({ title: '' })).toMatchObject({ state: { title: 'Фильм' } });
  expect(await open({ url: '', title: '' })).toMatchObject({ state: { isClosed: true } });
});

it('tells times that go by nobody’s clock in that of the server', async () => {
  const sent = await send({ ...NEWS, state: { ...NEWS.state, clk: '' } });
  expect(openEnvelope(sent).state).toMatchObject({ clk: 'local', t0: now - 500.5 });
});

it.each([
  { rev: -1 },
  { rev: 1.5 },
  { by: 'papa' },
  { url: 'http://films.test/a.mp4' },
  { url: `${SEALED}${'a'.repeat(87)}` },
  { title: 'a'.repeat(181) },
  { t0: null },
  { t0: 1e300 },
  { t0: 2 * HOUR_MS },
  { pos: -1 },
  { paused: 0 },
  { durationMs: '5' },
  { wait: 'a'.repeat(257) },
  { mime: 'text/html' },
])('takes no film with %o', async (state) => {
  const sent = changed(await send(), state);
  actAs(PAPA);
  await expect(seals.openWatchState(sent, '')).rejects.toThrow('Invalid encrypted cabin movie');
});

it.each([
  { room: OTHER_ROOM },
  { sender: 'olya@household.test' },
  { kind: 'watch' },
  { issuedAt: 0 },
  { state: [] },
])('takes nothing that was sealed for something else: %o', async (record) => {
  const sent = await send();
  actAs(PAPA);
  const forged = sealEnvelope(sent, { ...openEnvelope(sent), ...record });
  await expect(seals.openWatchState(forged, '')).rejects.toThrow('context');
});

it('takes nothing in the clear, and seals nothing too long', async () => {
  const attributes = { ...{ xmlns: CABIN_WATCH_NS, url: 'https://films.test/a.mp4' }, rev: '9' };
  const bare = xml(
    'message',
    { type: 'groupchat', from: `${ROOM}/mama` },
    xml('watch', attributes),
  );
  await expect(seals.openWatchState(bare, '')).rejects.toThrow('Unencrypted');
  const others = { notes: 'a'.repeat(16_384) };
  await expect(send({ ...NEWS, state: { ...NEWS.state, others } })).rejects.toThrow('длинная');
});

it('can be changed by all who hear of it, whatever it carries along', async () => {
  const sent = changed(await send(), { notes: 'a'.repeat(15_800) });
  actAs(PAPA);
  const { state, at } = await seals.openWatchState(sent, '');
  await seals.sealWatchState(ROOM, { state: { ...state, wait: 'papa'.repeat(64) }, at });
});

async function send(news = NEWS): Promise<XmlElement> {
  const sealed = await seals.sealWatchState(ROOM, news);
  return xml('message', { type: 'groupchat', from: `${ROOM}/mama`, id: 'cw1' }, ...sealed);
}

function changed(sent: XmlElement, state: Record<string, unknown>): XmlElement {
  const record = openEnvelope(sent) as { state: Record<string, unknown> };
  return sealEnvelope(sent, { ...record, state: { ...record.state, ...state } });
}
