import { phonePlugin } from '../bridge/mobile';
import { appLog } from '../platform/log';
import { useSettings } from '../platform/settings';
import { synthMessageChime, synthRingTone } from './tones';
import { onNextTouch } from './touch';

export interface SoundChoice {
  /** The settings keep it. */
  id: string;
  label: string;
  /** Relative to the page. */
  file: string;
}

type Choices = readonly [SoundChoice, ...SoundChoice[]];
type Channel = 'msg' | 'call';

/** The first stands in for a choice that is gone. */
export const MESSAGE_SOUNDS: Choices = [
  choice('msg-sonar', 'Космический сонар'),
  choice('msg-orvanta-beep', 'Орванта (бип)'),
  choice('msg-chime', 'Звёздный перезвон'),
  choice('msg-blip', 'Мягкий sci-fi блип'),
];
export const CALL_SOUNDS: Choices = [
  choice('call-beacon', 'Маяк глубокого космоса'),
  choice('call-telemetry', 'Дальняя телеметрия'),
  choice('call-arpeggio', 'Космическое арпеджио'),
];
const BOOT_SOUND_FILE = soundFile('boot-orvanta');
const HANGUP_SOUND_FILE = soundFile('call-hangup');

interface Forceable {
  /** Sounds whatever the settings say. */
  force?: boolean;
}

/** Who holds the call channel: a call, or somebody who chooses a melody. */
interface CallSound {
  audio: HTMLAudioElement;
  isRing: boolean;
}

let messageAudio: HTMLAudioElement | null = null;
/** From 0 to 1: what of their volume signals for messages have now. */
let messageShare = 1;
let callSound: CallSound | null = null;
let wasGreeted = false;

export function playMessageSound({ force = false }: Forceable = {}): void {
  if (!force && !soundEnabled()) {
    appLog.debug('ui', 'message sound suppressed (settings off)');
    return;
  }
  const { id, file } = chosen(MESSAGE_SOUNDS, useSettings.getState().messageSoundId);
  if (!playMessageFile(file)) synthMessageChime();
  appLog.info('ui', 'message sound played', { id });
}

/** Rings until `stopCallSound`; a ring that sounds already goes on. */
export function playCallSound({ force = false }: Forceable = {}): void {
  if (!force && !soundEnabled()) {
    appLog.debug('ui', 'call sound suppressed (settings off)');
    return;
  }
  if (callSound?.isRing && isPlaying(callSound.audio)) return;
  const { file } = chosen(CALL_SOUNDS, useSettings.getState().callSoundId);
  if (!playCallFile(file, true)) synthRingTone();
}

export function stopCallSound(): void {
  callSound?.audio.pause();
  callSound = null;
}

export function playHangupSound(): void {
  stopCallSound();
  const audio = createAudio(HANGUP_SOUND_FILE, gainOf('call'));
  if (audio) start(audio);
}

/** Lets the user hear a sound once. While somebody really calls, that goes on instead. */
export function previewSound(id: string, channel: Channel): void {
  if (channel === 'msg') {
    if (!playMessageFile(chosen(MESSAGE_SOUNDS, id).file)) synthMessageChime();
  } else if (!callSound?.isRing) {
    if (!playCallFile(chosen(CALL_SOUNDS, id).file, false)) synthRingTone();
  }
}

/** Calls ring with it also while the phone's page sleeps. */
export function setAndroidCallSound(id: string): void {
  const { file } = chosen(CALL_SOUNDS, id);
  phonePlugin('KeepAlive')
    ?.setCallSound({ asset: `public/${file}` })
    .then(
      () => appLog.info('app', 'мелодия звонка передана в Android', { file }),
      (error) => appLog.warn('app', 'не передали мелодию звонка', error),
    );
}

/** Ends the preview of a melody, but no real ring. */
export function stopPreview(): void {
  if (!callSound?.isRing) stopCallSound();
}

/** Keeps signals for messages down while something else has to be heard. */
export function setMessageShare(share: number): void {
  messageShare = share;
  setRingVolumeLive();
}

/** Gives what sounds now the volume that the settings have now. */
export function setRingVolumeLive(): void {
  if (callSound) callSound.audio.volume = gainOf('call');
  if (messageAudio) messageAudio.volume = gainOf('msg');
}

/** The spoken greeting, once for each start. */
export function playBootSound({ force = false }: Forceable = {}): void {
  if (!force && (wasGreeted || !useSettings.getState().soundOnStart)) return;
  wasGreeted = true;
  greet(true);
}

function greet(mayWait: boolean): void {
  createAudio(BOOT_SOUND_FILE, 1)
    ?.play()
    .catch((error) => {
      if (mayWait && error instanceof DOMException && error.name === 'NotAllowedError') {
        appLog.info('ui', 'стартовый звук отложен до первого касания');
        onNextTouch(() => greet(false));
      } else appLog.warn('ui', 'стартовый звук не сыграл', error);
    });
}

export function soundEnabled(): boolean {
  return useSettings.getState().soundOnMessage;
}

/** Each signal cuts off the one before. */
function playMessageFile(file: string): boolean {
  messageAudio?.pause();
  messageAudio = createAudio(file, gainOf('msg'));
  if (messageAudio) start(messageAudio);
  return messageAudio !== null;
}

function playCallFile(file: string, isRing: boolean): boolean {
  stopCallSound();
  const audio = createAudio(file, gainOf('call'));
  if (!audio) return false;
  audio.loop = isRing;
  callSound = { audio, isRing };
  start(audio);
  return true;
}

/** null where no file can be played at all. */
function createAudio(file: string, volume: number): HTMLAudioElement | null {
  try {
    return Object.assign(new Audio(file), { volume });
  } catch (error) {
    appLog.warn('ui', 'sound not created', { file, error });
    return null;
  }
}

function start(audio: HTMLAudioElement): void {
  audio.play().catch((error) => {
    // It may also have been cut off before it began.
    if (error.name !== 'AbortError') appLog.debug('ui', 'sound not played', error);
  });
}

function isPlaying(audio: HTMLAudioElement): boolean {
  return !audio.paused && !audio.ended;
}

function gainOf(channel: Channel): number {
  const { msgVolume, ringVolume } = useSettings.getState();
  return (channel === 'msg' ? msgVolume * messageShare : ringVolume) / 100;
}

function chosen(choices: Choices, id: string): SoundChoice {
  return choices.find((sound) => sound.id === id) ?? choices[0];
}

function choice(id: string, label: string): SoundChoice {
  return { id, label, file: soundFile(id) };
}

function soundFile(id: string): string {
  return `sounds/${id}.mp3`;
}
