import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { useMusic } from '../cabins/music/store';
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
  expect(Math.max(...positions) - Math.min(...positions)).toBeLessThan(300);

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
