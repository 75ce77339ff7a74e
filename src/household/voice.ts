/*
 * Decides when the user's microphone is heard and stops or switches their captures. Talking, the
 * open microphone and deafness all end in `setOnAir`, which brings the audio tracks and the `mic`
 * state into line. The captures are shared with `absent`, which opens them, while this module
 * stops them. `wantsToTalk` carries the latest wish across the wait for the microphone.
 */
import { defaultCameraFacing } from '../media/own/capture';
import { createSettings } from '../platform/services';
import { captures, ensureMicrophone, persistRooms, startCamera } from './absent';
import { muteTracks } from './apply';
import { updateRooms } from './people';
import { NOT_ACTIVE, type RoomsResult, refusal } from './result';
import { roomsStore } from './store';
import { playRoomTone } from './tones';
import type { RoomsVoicePrefs } from './types';

const OPEN_MIC_KEY = 'openMic';
/** What needs the microphone opened anew. */
const MICROPHONE_PREFS = [
  'inputId',
  'noiseSuppression',
  'echoCancellation',
  'autoGainControl',
] as const;

const settings = createSettings();
/**
 * Changes only after a successful switch, so after a failed one the next attempt asks for the same
 * side again.
 */
let facing = defaultCameraFacing();
/** Holds also while the microphone is still being opened. */
let wantsToTalk = false;

// Runs on import. Only a stored `true` opens the microphone; a missing value leaves it closed.
roomsStore.setState({ openMic: settings.get(OPEN_MIC_KEY) === true });

/** While the button is held, or until the open microphone is closed. */
export async function startTalking(): Promise<RoomsResult> {
  const { channelId, deafened } = roomsStore.getState();
  if (channelId === null) return NOT_ACTIVE;
  if (deafened) return refusal('Звук выключен: включите наушники, чтобы говорить.');
  return openMicrophone(true);
}

/** The button was let go. */
export function stopTalking(): void {
  // `mic` is read before `setOnAir` turns it to "idle"; read afterwards, the tone would never
  // sound.
  const { mic, openMic, voice } = roomsStore.getState();
  if (openMic) return;
  setOnAir(false);
  if (mic === 'talking' && voice.joinSounds) playRoomTone('ptt', 0.06);
}

export function releaseMic(): void {
  wantsToTalk = false;
  captures.microphone?.stop();
  delete captures.microphone;
  updateRooms({ mic: 'off', micLevel: 0 });
}

/** In place of the button that is held to talk. */
export function setOpenMic(isOn: boolean): void {
  settings.set(OPEN_MIC_KEY, isOn);
  roomsStore.setState({ openMic: isOn });
  // Nobody holds the button yet.
  if (!isOn) setOnAir(false);
}

/** Whoever hears nobody isn't heard either. */
export function setDeafened(isOn: boolean): void {
  // The flag goes in first, because `setOnAir` reads it from the store.
  updateRooms({ deafened: isOn });
  muteTracks(isOn);
  setOnAir(!isOn && roomsStore.getState().openMic);
}

export async function updateVoiceSettings(patch: Partial<RoomsVoicePrefs>): Promise<RoomsResult> {
  // `mic` is remembered here since `releaseMic` sets it to "off"; whoever was talking goes on
  // talking with the new microphone.
  const { voice: before, mic, cameraOn } = roomsStore.getState();
  const voice = { ...before, ...patch };
  roomsStore.setState({ voice });
  if (captures.microphone && MICROPHONE_PREFS.some((key) => voice[key] !== before[key])) {
    releaseMic();
    const result = await openMicrophone(mic === 'talking');
    if (!result.ok) return result;
  }
  if (cameraOn && voice.cameraId !== before.cameraId) {
    // A chosen camera is asked for without a side; with the choice cleared, the current side
    // decides.
    return startCamera(voice.cameraId ? undefined : facing);
  }
  return persistRooms('Настройки применены, но не сохранились на устройстве.');
}

/** To the camera on the other side of the device. */
export async function switchCamera(): Promise<RoomsResult> {
  const other = facing === 'user' ? 'environment' : 'user';
  const result = await startCamera(other);
  if (result.ok) facing = other;
  return result;
}

export function stopCamera(): void {
  captures.camera?.stop();
  delete captures.camera;
  roomsStore.setState({ cameraOn: false });
}

export function stopScreenShare(): void {
  captures.screen?.stop();
  delete captures.screen;
  updateRooms({ screenOn: false });
}

export function localCameraStream(): MediaStream | null {
  return captures.camera?.stream ?? null;
}

export function localScreenStream(): MediaStream | null {
  return captures.screen?.stream ?? null;
}

async function openMicrophone(isTalking: boolean): Promise<RoomsResult> {
  wantsToTalk = isTalking;
  const result = await ensureMicrophone();
  // The button may have been let go meanwhile.
  if (result.ok) setOnAir(wantsToTalk);
  return result;
}

/**
 * Silences by `enabled` and leaves the capture running, so the next press needs no new opening.
 * Without a microphone only the wish is kept. "idle" thus means open but silent, "off" that
 * nothing is captured.
 */
function setOnAir(isOn: boolean): void {
  wantsToTalk = isOn;
  const { microphone } = captures;
  if (!microphone) return;
  const isHeard = isOn && !roomsStore.getState().deafened;
  for (const track of microphone.stream.getAudioTracks()) track.enabled = isHeard;
  updateRooms({ mic: isHeard ? 'talking' : 'idle' });
}
