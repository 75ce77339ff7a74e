/*
 * Checks talking, cameras, devices and personal preferences against the real stores in a browser.
 * Each test starts in a freshly opened cabin, and those that need sound first put a microphone
 * into `captures`. What is expected is read from the audio track itself as well as from the store,
 * since the two have to agree.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createPlatform } from '../platform/services';
import * as absent from './absent';
import { makePerson, openCabin, rooms } from './cabin.fixture';
import { refreshDevices } from './devices';
import { leaveRoom } from './leave';
import { personPrefs, setScreenVolume, setWatching, updatePersonPrefs } from './people';
import { NOT_ACTIVE } from './result';
import { roomsMediaStore } from './store';
import {
  setDeafened,
  setOpenMic,
  startTalking,
  stopTalking,
  switchCamera,
  updateVoiceSettings,
} from './voice';

// With `spy` the real functions still run; their calls are merely recorded, which the camera test
// relies on.
vi.mock('./absent', { spy: true });

beforeEach(() => openCabin());
// Deafness and the open microphone live in module-wide state, so they are put back by hand or the
// next test would inherit them.
afterEach(() => {
  leaveRoom();
  setDeafened(false);
  setOpenMic(false);
  vi.restoreAllMocks();
});

/**
 * Puts a captured stream where `voice.ts` looks for it and hands back its track, so that a test
 * can watch `enabled` directly.
 */
async function openMicrophone(): Promise<MediaStreamTrack> {
  const captured = await createPlatform().media.microphone();
  if (!captured.ok) throw new Error(captured.message);
  absent.captures.microphone = captured.value;
  const [track] = captured.value.stream.getAudioTracks();
  if (!track) throw new Error('no sound');
  return track;
}

it('records nothing', async () => {
  expect(await startTalking()).toBe(NOT_ACTIVE);
  expect(rooms().mic).toBe('off');
});

it('is heard while the button is held', async () => {
  const track = await openMicrophone();
  const beep = vi.spyOn(OscillatorNode.prototype, 'start');
  await startTalking();
  expect(track.enabled).toBe(true);
  expect(rooms()).toMatchObject({ mic: 'talking', participants: [{ onAir: true }] });
  stopTalking();
  expect(track.enabled).toBe(false);
  expect(rooms()).toMatchObject({ mic: 'idle', participants: [{ onAir: false }] });
  // The one tone comes from letting go. The second round, with `joinSounds` off, must leave the
  // count at one.
  expect(beep).toHaveBeenCalledOnce();
  // This preference isn't one that reopens the microphone, so the same track serves the second
  // round.
  await updateVoiceSettings({ joinSounds: false });
  await startTalking();
  stopTalking();
  expect(beep).toHaveBeenCalledOnce();
  leaveRoom();
  // Letting go only silences the track; leaving the room ends it.
  expect([track.readyState, rooms().mic]).toEqual(['ended', 'off']);
});

it('stays silent when the button is let go before the microphone is there', async () => {
  const track = await openMicrophone();
  // Deliberately not awaited: `stopTalking` has to run while `startTalking` still waits for the
  // microphone.
  const isOpen = startTalking();
  stopTalking();
  await isOpen;
  expect([track.enabled, rooms().mic]).toEqual([false, 'idle']);
});

it('stays open instead of the button, but never for somebody who hears nobody', async () => {
  const track = await openMicrophone();
  setOpenMic(true);
  await startTalking();
  stopTalking();
  expect(track.enabled).toBe(true);
  setDeafened(true);
  expect(track.enabled).toBe(false);
  expect(await startTalking()).toMatchObject({ ok: false });
  setDeafened(false);
  expect(track.enabled).toBe(true);
  setOpenMic(false);
  expect(track.enabled).toBe(false);
  // With the open microphone off, hearing again must not put anybody on air.
  setDeafened(true);
  setDeafened(false);
  expect(track.enabled).toBe(false);
});

it('asks for the camera on the other side', async () => {
  expect(await switchCamera()).toBe(NOT_ACTIVE);
  // The first switch asks for "environment", which means that the camera counted as facing the
  // user before.
  expect(absent.startCamera).toHaveBeenCalledExactlyOnceWith('environment');
});

it('names the devices that have no name, and leaves out those without an id', async () => {
  const device = (kind: string, deviceId: string, label = '') => ({ kind, deviceId, label });
  // The nameless devices are numbered within their kind, after those without an id are dropped:
  // "a" becomes 1 although it stands second.
  const devices = [
    ...[device('audioinput', ''), device('audioinput', 'a'), device('audioinput', 'b')],
    ...[device('videoinput', 'c', 'Webcam'), device('audiooutput', 'd')],
  ] as MediaDeviceInfo[];
  const list = vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue(devices);
  await refreshDevices();
  expect(roomsMediaStore.getState().devices).toEqual({
    audioinput: [
      { id: 'a', label: 'Микрофон 1' },
      { id: 'b', label: 'Микрофон 2' },
    ],
    audiooutput: [{ id: 'd', label: 'Выход 1' }],
    videoinput: [{ id: 'c', label: 'Webcam' }],
  });
  // A failed listing empties the lists instead of leaving the old devices in them.
  list.mockRejectedValue(new DOMException());
  await refreshDevices();
  expect(roomsMediaStore.getState().devices).toMatchObject({ audioinput: [], videoinput: [] });
});

it('keeps what the user wants of somebody, in all windows of their computer', () => {
  const laptop = { deviceId: 'laptop' };
  openCabin({}, [makePerson('vera', laptop), makePerson('vera, too', laptop), makePerson('boris')]);
  // Written for one window and read through the other, which shares its `deviceId`. The volume 250
  // is held to 200 and a blank nickname becomes empty, while the note keeps its spaces.
  updatePersonPrefs('vera', { volume: 250, nickname: '  ', note: ' мама ' });
  const wanted = { volume: 200, nickname: '', note: ' мама ', muted: false, videoOff: false };
  expect(personPrefs('vera, too')).toEqual(wanted);
  expect(personPrefs('boris').volume).toBe(100);
  expect(rooms().participants.map(({ name }) => name)).toEqual([
    ...['Гость', 'boris', 'vera', 'vera, too'],
  ]);
});

it('watches the screens that the user wants, as loud as they want', () => {
  // On, on, off, on ends with a single entry: switching on twice adds no duplicate.
  for (const isOn of [true, true, false, true]) setWatching('vera', isOn);
  setWatching('boris', true);
  setWatching('boris', false);
  setScreenVolume('vera', 200.6);
  expect(rooms()).toMatchObject({ watching: ['vera'], screenVolume: { vera: 200 } });
});
