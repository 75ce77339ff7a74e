/*
 * Plays generated sounds through the cabin's own commands, and compares the store with the media
 * element. Each test starts in a freshly opened cabin that nobody leads, so a test that needs the
 * lead claims it first. Leaving afterwards closes the cabin, which also ends the timer behind the
 * player.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { cinemaVideoElement, unlockSound } from './apply';
import { makePerson, makeSound, openCabin, rooms } from './cabin.fixture';
import { playbackPositionMs, syncedNow } from './clock';
import {
  claimDj,
  enqueueRoomFile,
  passDj,
  playTrack,
  removeTrack,
  seekTo,
  stopPlayback,
  togglePause,
} from './dj';
import { leaveRoom } from './leave';
import { DJ_ONLY, DONE, NOT_ACTIVE } from './result';
import { setSleepTimer, sleepAtLocal } from './sleep';
import { roomsStore } from './store';

beforeEach(() => openCabin());
afterEach(leaveRoom);

/** Films can be looked at here, so the sound comes as one. */
async function makeFilm(seconds: number, name: string): Promise<File> {
  return new File([await makeSound(seconds)], name, { type: 'video/x-sound' });
}

function film(): HTMLVideoElement {
  const element = cinemaVideoElement();
  if (!element) throw new Error('no sound yet');
  return element;
}

it('plays the queue to its end by itself, each track where it is for all', async () => {
  // Without the lead nothing is added, so the same file can come first in the queue below.
  expect(await enqueueRoomFile(await makeFilm(2, 'first'))).toBe(DJ_ONLY);
  claimDj();
  unlockSound();
  expect(await enqueueRoomFile(await makeFilm(2, 'first'))).toBe(DONE);
  expect(await enqueueRoomFile(await makeFilm(3, 'second'))).toBe(DONE);
  const [first, second] = rooms().queue;
  expect(first).toMatchObject({ name: 'first', durationMs: 2000, kind: 'video' });
  expect(rooms().playback.trackId).toBe(first?.id);

  await vi.waitFor(() => expect(film().currentTime).toBeGreaterThan(0.5));
  // The element may be off by less than 250 ms, which is the time between two looks of
  // `syncPlayback`.
  expect(Math.abs(film().currentTime * 1000 - playbackPositionMs())).toBeLessThan(250);
  await vi.waitFor(() => expect(rooms().playback.trackId).toBe(second?.id));
  await vi.waitFor(() => expect(film().currentTime).toBeGreaterThan(0.5));
  // The second track lasts 3000 ms, so half a second is left. Nothing follows it in the queue, and
  // playback ends without a track.
  seekTo(2500);
  await vi.waitFor(() => expect(rooms().playback).toMatchObject({ trackId: null, paused: true }));
  expect(film().paused).toBe(true);
});

it('plays a track of unknown length once', async () => {
  claimDj();
  unlockSound();
  await enqueueRoomFile(await makeFilm(1, 'unmeasured'));
  const [track] = rooms().queue;
  // With a length of 0 the end cannot be reckoned from the clock; only the element knows that the
  // film is over.
  if (track) roomsStore.setState({ queue: [{ ...track, durationMs: 0 }] });
  await vi.waitFor(() => expect(film().ended).toBe(true));
  const play = vi.spyOn(film(), 'play');
  // 600 ms hold at least two looks at 250 ms each, and either of them could start the ended film
  // from the beginning.
  await new Promise((resolve) => setTimeout(resolve, 600));
  expect(play).not.toHaveBeenCalled();
  play.mockRestore();
});

it('fades out for the night, and plays the next track as loud as before', async () => {
  claimDj();
  unlockSound();
  await enqueueRoomFile(await makeFilm(30, 'long'));
  await vi.waitFor(() => expect(film().currentTime).toBeGreaterThan(0.1));
  expect(film().volume).toBe(1);
  // The fade is as long as the time that is left, so it begins at once.
  roomsStore.setState({ sleep: { at: syncedNow() + 1500, fadeMs: 1500 } });
  await vi.waitFor(() => expect(film().volume).toBeLessThan(0.5));
  await vi.waitFor(() => expect(film().paused).toBe(true));
  expect(rooms()).toMatchObject({ sleep: null, notice: expect.stringContaining('Таймер сна') });
  // The volume stays low after the pause. It returns to 1 only when something plays again,
  // otherwise the end of the fade could be heard as a loud jump.
  expect(film().volume).toBeLessThan(0.5);
  togglePause();
  await vi.waitFor(() => expect(film().paused).toBe(false));
  expect(film().volume).toBe(1);
});

it('asks for a press where the browser refuses to play, and then waits for it', async () => {
  claimDj();
  unlockSound();
  const refusal = new DOMException('', 'NotAllowedError');
  // `unlockSound` has already made the element, so its `play` can be replaced before there is a
  // track to start.
  const play = vi.spyOn(film(), 'play').mockRejectedValue(refusal);
  await enqueueRoomFile(await makeFilm(30, 'long'));
  await vi.waitFor(() => expect(rooms().soundUnlocked).toBe(false));
  expect(rooms().notice).toContain('Нажмите «Включить звук»');
  // A working `play` alone changes nothing: `syncPlayback` returns early until `unlockSound` sets
  // `soundUnlocked` again.
  play.mockRestore();
  unlockSound();
  expect(rooms().notice).toBeNull();
  await vi.waitFor(() => expect(film().currentTime).toBeGreaterThan(0.1));
});

it('takes only what plays', async () => {
  claimDj();
  const broken = (type: string) => new File(['no sound'], 'a', { type });
  // One byte over the limit is only claimed by `size`, so the test need not fill hundreds of
  // megabytes.
  const large = (type: string, megabytes: number) =>
    Object.defineProperty(broken(type), 'size', { value: megabytes * 1024 ** 2 + 1 });
  for (const [file, message] of [
    [broken('audio/mpeg'), 'Этот файл не воспроизводится как аудио.'],
    [broken('video/mp4'), 'Этот файл не воспроизводится как видео.'],
    [large('audio/mpeg', 40), 'Файл больше 40 МБ – его не передать между окнами.'],
    [large('video/mp4', 300), 'Видео больше 300 МБ – его не передать.'],
  ] as const) {
    expect(await enqueueRoomFile(file)).toEqual({ ok: false, message });
  }
  expect(rooms().queue).toEqual([]);
});

it('lets one window lead, and another one when that is gone', () => {
  // Somebody last seen more than ten seconds ago counts as gone, though still known by name. So
  // the lead can go to boris, but not to vera.
  const long = Date.now() - 10_001;
  openCabin({}, [makePerson('boris'), makePerson('vera', { lastSeen: long })]);
  for (const command of [togglePause, stopPlayback, () => playTrack('a'), () => removeTrack('a')]) {
    expect(command()).toBe(DJ_ONLY);
  }
  claimDj();
  expect(passDj('vera')).toMatchObject({ message: 'Этого участника уже нет в каюте.' });
  expect(passDj('boris')).toBe(DONE);
  expect(claimDj()).toMatchObject({ message: 'У каюты уже есть орванта.' });

  // The cabin is opened with a leader who is not present. That marks the lead as lost, and the
  // claim that was refused beside boris now succeeds.
  openCabin({ playback: { ...rooms().playback, djId: 'vera' } });
  expect(rooms().djLost).toBe(true);
  expect(claimDj()).toBe(DONE);
  expect(rooms()).toMatchObject({ djLost: false, playback: { djId: rooms().selfId } });
  leaveRoom();
  expect(claimDj()).toBe(NOT_ACTIVE);
});

it('takes no list of addresses, however slowly it is read', async () => {
  claimDj();
  const list = new File([`#EXTM3U\n#EXTINF:5,\n${location.origin}/door`], 'song.mp3');
  // A signal that is already aborted makes the time limit run out at once. The file must be
  // refused in that case too, because a player that understands such lists would fetch the address
  // inside, whatever the file is called.
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort());
  expect(await enqueueRoomFile(list)).toMatchObject({ ok: false });
  timeout.mockRestore();
  expect(rooms().queue).toEqual([]);
});

it('stops when the track that plays is removed', async () => {
  claimDj();
  for (const name of ['first', 'second']) await enqueueRoomFile(await makeSound(2, name));
  // The first track plays since it was added. Its removal does not move on to the second, which
  // stays in the queue.
  removeTrack(rooms().playback.trackId ?? '');
  expect(rooms()).toMatchObject({ playback: { trackId: null }, queue: [{ name: 'second' }] });
});

it('sleeps at the end of a paused track when it could be over', async () => {
  claimDj();
  expect(setSleepTimer('track')).toMatchObject({ message: 'Сейчас ничего не играет.' });
  await enqueueRoomFile(await makeSound(200));
  togglePause();
  seekTo(60_000);
  expect(setSleepTimer('track')).toBe(DONE);
  expect(rooms().sleep?.fadeMs).toBe(30_000);
  // At 60 s of 200 s there are 140 s left, counted as if the track went on now. The precision of
  // -2 allows a difference of 50 ms.
  expect((sleepAtLocal() ?? 0) - Date.now()).toBeCloseTo(140_000, -2);
});

it('stands without a leader where it was when the leader leaves, before all else is gone', async () => {
  claimDj();
  await enqueueRoomFile(await makeSound(200));
  seekTo(60_000);
  const seen = vi.fn();
  // Copies each playback as it is reported. The first report must already hold the paused position
  // without a leader; the queue and the participants may be emptied only after that.
  const stop = roomsStore.subscribe(({ playback }) => seen({ ...playback }));
  leaveRoom();
  stop();
  expect(seen.mock.calls[0]?.[0]).toMatchObject({ djId: null, paused: true, positionMs: 60_000 });
  expect(rooms()).toMatchObject({ channelId: null, queue: [], participants: [] });
});
