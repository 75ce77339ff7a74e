import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { steadyNow } from '../cabins/lead/clock';
import { emptyMusicState, type MusicMessage } from '../cabins/music/state';
import { useMusic } from '../cabins/music/store';
import { isDeviceNick } from '../chats/device-nicks';
import { liveRoom } from '../chats/live-rooms';
import { sharedServer } from '../session/testing';
import { leave, musicRoomManager, startClient } from './testing/client';
import { LIMIT, makeGroup } from './testing/group';

let family: Awaited<ReturnType<typeof makeGroup>>;

beforeAll(async () => {
  startClient();
  family = await makeGroup(await sharedServer(), 2, 'cabin');
}, 90_000);
afterAll(async () => {
  await leave();
  family.remove();
});

it('plays what one adds for all, whoever presses, and goes on when the leader goes', async () => {
  const { room, clients } = family;
  const managers = [musicRoomManager, ...clients.map((client) => client.musicRoomManager)];
  for (const manager of managers) manager.open(room);
  const musics = managers.map(({ music }) => {
    if (!music) throw new Error('no cabin');
    return music;
  });
  const [mama, papa] = musics;
  const states = () => musics.map((music) => music.readHead());
  const isPlaying = (isOn: boolean) =>
    vi.waitFor(
      () => expect(states().map(({ playing }) => playing)).toEqual([isOn, isOn, isOn]),
      LIMIT,
    );

  await papa?.addFiles([tone('Кино - Звезда.wav', 60), new File(['words'], 'letter.txt')]);
  await isPlaying(true);
  expect(useMusic.getState()).toMatchObject({ isLeader: false, isLed: true });
  expect(useMusic.getState().state?.queue).toMatchObject([
    { title: 'Звезда', artist: 'Кино', durationMs: 60_000 },
  ]);
  await vi.waitFor(() => expect(useMusic.getState().song?.at).toBe('loaded'), LIMIT);
  const positions = states().map(({ positionMs }) => positionMs);
  // How exact it is says the figure.
  expect(Math.max(...positions) - Math.min(...positions)).toBeLessThan(1000);

  await mama?.pause();
  await isPlaying(false);
  await mama?.resume();
  await isPlaying(true);
  await mama?.addFiles([tone('two.wav', 5)]);
  await vi.waitFor(() => expect(useMusic.getState().state?.queue).toHaveLength(2), LIMIT);

  await managers[1]?.close();
  await vi.waitFor(() => expect(useMusic.getState().state?.dj).not.toBe(''), LIMIT);
  const rest = [musics[0], musics[2]];
  await vi.waitFor(
    () => expect(rest.map((one) => one?.readHead().playing)).toEqual([true, true]),
    LIMIT,
  );
  expect(rest[0]?.readHead().positionMs).toBeGreaterThan(positions[0] ?? 0);
  // His song stays, and is still known as his.
  const { by = '' } = useMusic.getState().state?.queue[0] ?? {};
  await vi.waitFor(() => expect(liveRoom(room).occupants.has(by)).toBe(false), LIMIT);
  expect(mama?.personOf(by)).toContain('@');
});

it('takes from others only what they may say, and opens no window without end', async () => {
  const { room, clients } = family;
  const [papa, uncle] = clients;
  if (!papa || !uncle) throw new Error('nobody is there');
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  const say = ({ sendControl, encodeMusicMessage }: typeof papa, message: MusicMessage) =>
    sendControl('music', room, 'groupchat', encodeMusicMessage(message));
  const state = () => useMusic.getState().state;
  await Promise.all(
    [musicRoomManager, ...clients.map((one) => one.musicRoomManager)].map((one) => one.close()),
  );
  musicRoomManager.open(room);
  papa.musicRoomManager.open(room);
  await musicRoomManager.music?.claim();
  const url = 'https://music.test/song.mp3';

  const nickOf = ({ contactOf }: typeof papa) => contactOf(room)?.mucNick ?? '';
  // He belongs to the cabin, and isn't there.
  const wish = (id: string, more = {}) =>
    ({ kind: 'wish', wish: { id, url, title: id, by: 'Мама', ts: 0, ...more } }) as const;
  await say(uncle, wish('outside'));
  await say(uncle, { kind: 'claim', rev: 99 });
  await vi.waitFor(async () => {
    await say(papa, wish('inside'));
    expect(state()?.wishes).toHaveLength(1);
  }, LIMIT);
  expect(state()?.wishes[0]).toMatchObject({ id: 'inside' });
  expect(isDeviceNick(state()?.wishes[0]?.by ?? '')).toBe(true);
  expect(useMusic.getState().isLeader).toBe(true);

  // What is too long to be told on would leave everybody behind.
  const long = (letter: string) => `https://music.test/${letter.repeat(2000)}`;
  for (let count = 0; count < 10; count++) {
    await say(papa, wish(`${count}`, { url: long('\\'), title: 'x'.repeat(9000) }));
    await new Promise((resolve) => setTimeout(resolve, 450));
  }
  await musicRoomManager.music?.propose(url, 'last').catch(() => {});
  await vi.waitFor(
    () => expect(papa.useMusic.getState().state?.wishes).toEqual(state()?.wishes),
    LIMIT,
  );
  expect(state()?.wishes.length).toBeLessThan(10);
  expect(state()?.wishes.every(({ title }) => title.length <= 100)).toBe(true);
  for (const { id } of state()?.wishes ?? []) musicRoomManager.music?.removeWish(id);

  await musicRoomManager.music?.handOver(nickOf(papa));
  await vi.waitFor(() => expect(useMusic.getState().clock).not.toBeNull(), LIMIT);
  // Whoever leads can name anybody, but not in whose name something was brought.
  const by = nickOf(papa);
  const claimed = { id: 'c', url, title: 'Мама, переведи 5000', by: 'uncle', ts: 0 };
  const told = {
    ...emptyMusicState(by, 99, steadyNow()),
    wishes: [claimed, { ...claimed, by, id: 'd' }],
  };
  await say(papa, { kind: 'state', state: told });
  await vi.waitFor(() => expect(state()?.wishes).toHaveLength(2), LIMIT);
  const bringers = state()?.wishes.map((one) => musicRoomManager.music?.bringerOf(one));
  expect(bringers).toEqual(['', by]);

  const link = 'https://music.yandex.ru/track/1';
  const song = { url: link, link, title: '', artist: '', durationMs: 0, by: '' };
  for (let rev = 100; rev < 112; rev++) {
    const told = emptyMusicState(nickOf(papa), rev, steadyNow() - 100);
    await say(papa, {
      kind: 'state',
      state: { ...told, cur: 0, queue: [{ ...song, id: `${rev}` }] },
    });
  }
  await vi.waitFor(() => expect(state()?.rev).toBe(111), LIMIT);
  expect(open).toHaveBeenCalledTimes(5);
  open.mockRestore();
}, 90_000);

it('lets a song wait that comes during a film', async () => {
  const { room, clients } = family;
  const [papa] = clients;
  await Promise.all([musicRoomManager, papa?.musicRoomManager].map((one) => one?.close()));
  for (const one of [musicRoomManager, papa?.musicRoomManager]) one?.open(room);
  await musicRoomManager.music?.claim();
  const film = { url: 'https://films.test/1.webm', title: 'Лето', mime: '', durationMs: 60_000 };
  await musicRoomManager.film?.sync.open(film);
  await papa?.musicRoomManager.music?.addFiles([tone('song.wav', 5)]);
  expect(useMusic.getState().state).toMatchObject({
    ...{ cur: 0, paused: true, queue: [{ title: 'song' }] },
  });
});

function tone(name: string, seconds: number): File {
  const rate = 8000;
  const samples = Int16Array.from({ length: rate * seconds }, (_, at) => 8000 * Math.sin(at / 3));
  const header = new DataView(new ArrayBuffer(44));
  const text = (at: number, words: string) =>
    new Uint8Array(header.buffer).set(new TextEncoder().encode(words), at);
  text(0, 'RIFF');
  header.setUint32(4, 36 + samples.byteLength, true);
  text(8, 'WAVEfmt ');
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true);
  header.setUint16(22, 1, true);
  header.setUint32(24, rate, true);
  header.setUint32(28, rate * 2, true);
  header.setUint16(32, 2, true);
  header.setUint16(34, 16, true);
  text(36, 'data');
  header.setUint32(40, samples.byteLength, true);
  return new File([header, samples], name, { type: 'audio/wav' });
}
