/*
 * Gives the app its access to the clipboard, links, client storage, capture devices and the
 * desktop bridge; what `createPlatform` offers reports its outcome as a `PlatformResult` that
 * callers branch on. Microphone and camera share one path, `captureDevice`, while screens take
 * their own through `queueDisplayCapture` and the bridge. Both paths end in a handle whose owner
 * has to stop it, and both sort their errors in `classifyCaptureError`. Settings and platform are
 * built once, when the module loads, so everyone who calls `useModuleContext` shares the same
 * listeners.
 */
import { getBridge } from '../bridge/bridge';
import type { DisplaySource } from '../common/bridge';
import { queueDisplayCapture } from './capture-queue';
import { detectPlatform } from './detect';
import { shownScreen } from './shown-screen';
import { storedText } from './stored-text';

const STORAGE_PREFIX = 'orvanta.channels.';
/**
 * Settings lie inside the storage prefix: setting `x` is the entry `orvanta.channels.setting.x`,
 * which `storage` reaches with the key `setting.x`. Keys given to `storage` must therefore not
 * begin with `setting.`.
 */
const SETTING_PREFIX = `${STORAGE_PREFIX}setting.`;
const DEFAULT_FRAME_RATE = 30;
const MAX_FRAME_RATE = 60;

export type PlatformResult<Value = void> =
  { ok: true; value: Value } | { ok: false; reason: FailureReason; message?: string };
type FailureReason = 'permission-denied' | 'unsupported' | 'failed' | 'not-allowed';

export interface CaptureHandle {
  kind: 'microphone' | 'camera' | 'screen';
  stream: MediaStream;
  /** Stops every track. */
  stop(): void;
}

export interface MicrophoneOptions {
  deviceId?: string;
  echoCancellation?: boolean;
  noiseSuppression?: boolean;
  autoGainControl?: boolean;
}

export interface CameraOptions {
  deviceId?: string;
  facingMode?: string;
}

export interface ScreenOptions {
  /** A source of `displaySources`; without one the system asks. */
  sourceId?: string;
  frameRate?: number;
  height?: number;
  audio?: boolean;
  contentHint?: string;
}

/** What screens need of the shell. Each member answers a record, never an exception. */
export function createPlatform() {
  return {
    clipboard: {
      writeText: (text: string) => attempt(() => navigator.clipboard.writeText(text)),
    },
    externalLinks: { open: openExternalLink },
    storage: {
      // A key without an entry succeeds with the value null, so `ok: true` alone doesn't mean that
      // something was stored.
      get: (key: string) => attempt(async () => localStorage.getItem(STORAGE_PREFIX + key)),
      set: (key: string, text: string) => attempt(async () => store(key, text)),
      remove: (key: string) => attempt(async () => store(key, null)),
    },
    media: {
      microphone: captureMicrophone,
      camera: captureCamera,
      screen: captureScreen,
      displaySources: listDisplaySources,
    },
    realtime: {
      async allow(url: string): Promise<PlatformResult> {
        if (/^wss?:\/\/[^ /]/.test(url)) return { ok: true, value: undefined };
        const message = `${url}: нужен адрес ws:// или wss://`;
        return { ok: false, reason: 'not-allowed', message };
      },
    },
  };
}

/** Small values of single screens, each stored under its own key. */
export function createSettings() {
  const listeners = new Set<(key: string, value: unknown) => void>();
  return {
    get(key: string): unknown {
      // Text that doesn't parse and a localStorage that throws both end as undefined, whereas a
      // stored `null` comes back as null.
      try {
        return JSON.parse(localStorage.getItem(SETTING_PREFIX + key) ?? '');
      } catch {
        return undefined;
      }
    },
    set(key: string, value: unknown): void {
      // Full storage costs the memory of this choice, not the choice.
      storedText.write(SETTING_PREFIX + key, JSON.stringify(value));
      for (const listener of listeners) listener(key, value);
    },
    subscribe(listener: (key: string, value: unknown) => void): () => void {
      // A Set holds the same function once, so after a double subscription the first unsubscribe
      // already ends both.
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

const moduleContext = {
  settings: createSettings(),
  platform: createPlatform(),
  navigate(path: string): void {
    // Only the first segment counts: `/family/42` gives `family`, which opens `chats`, and
    // `//music/x` gives `music`.
    const screen = path.replace(/^\/+/, '').split('/')[0] ?? '';
    const detail = screen === 'family' ? 'chats' : screen;
    window.dispatchEvent(new CustomEvent('orvanta-open-screen', { detail }));
  },
};

export function useModuleContext() {
  return moduleContext;
}

/**
 * `storedText.write` reports a refusal by its return value; throwing turns it into the `failed`
 * result of `attempt`.
 */
function store(key: string, text: string | null): void {
  if (!storedText.write(STORAGE_PREFIX + key, text)) throw new Error('client storage refused');
}

async function openExternalLink(url: string): Promise<PlatformResult> {
  if (!url.startsWith('https://')) return { ok: false, reason: 'not-allowed', message: url };
  return attempt(async () => {
    // With `noopener` the call returns null whether or not a window opened, so success here means
    // only that nothing was thrown.
    window.open(url, '_blank', 'noopener,noreferrer');
  });
}

async function listDisplaySources(): Promise<PlatformResult<DisplaySource[]>> {
  const { listDisplaySources: ask } = getBridge();
  if (detectPlatform() !== 'desktop' || !ask) {
    return unsupported('Окно выбора показывает система');
  }
  return attempt(async () => {
    const sources: unknown = await ask();
    // The shell's answer is checked at run time: anything but an array becomes `failed`, while
    // single entries without a string `id` and `name` are just left out.
    if (!Array.isArray(sources)) throw new Error('not a list of sources');
    return sources.filter(isDisplaySource);
  });
}

function isDisplaySource(value: unknown): value is DisplaySource {
  if (typeof value !== 'object' || value === null) return false;
  const { id, name } = value as Partial<DisplaySource>;
  return typeof id === 'string' && typeof name === 'string';
}

/**
 * Sound processing is asked for unless an option is exactly false. The device is wished for as
 * `exact`, so a microphone that is gone makes the request fail instead of quietly giving another
 * one.
 */
async function captureMicrophone(options: MicrophoneOptions = {}) {
  return captureDevice('microphone', {
    video: false,
    audio: {
      echoCancellation: options.echoCancellation !== false,
      noiseSuppression: options.noiseSuppression !== false,
      autoGainControl: options.autoGainControl !== false,
      ...(options.deviceId && { deviceId: { exact: options.deviceId } }),
    },
  });
}

async function captureCamera(options: CameraOptions = {}) {
  return captureDevice('camera', {
    audio: false,
    video: {
      width: { ideal: 1280 },
      height: { ideal: 720 },
      ...(options.deviceId && { deviceId: { exact: options.deviceId } }),
      ...(options.facingMode && { facingMode: { ideal: options.facingMode } }),
    },
  });
}

async function captureDevice(
  kind: 'microphone' | 'camera',
  wish: MediaStreamConstraints,
): Promise<PlatformResult<CaptureHandle>> {
  if (!navigator.mediaDevices?.getUserMedia) return unsupported();
  try {
    const stream = await navigator.mediaDevices.getUserMedia(wish);
    return { ok: true, value: captureHandle(kind, stream) };
  } catch (error) {
    return classifyCaptureError(error);
  }
}

export function canCaptureScreen(): boolean {
  return typeof navigator.mediaDevices?.getDisplayMedia === 'function';
}

async function captureScreen(options: ScreenOptions = {}): Promise<PlatformResult<CaptureHandle>> {
  if (!canCaptureScreen()) {
    return unsupported('Показ экрана с телефона пока недоступен');
  }
  const wish = screenCaptureConstraints(options);
  const audio = options.audio === true;
  try {
    // Naming the source and asking for it belong in one queued job: `wish` carries no source id,
    // so only the preparation tells the shell which source is meant.
    const stream = await queueDisplayCapture(async () => {
      const { prepareDisplayCapture } = getBridge();
      if (options.sourceId && prepareDisplayCapture) {
        const granted = await prepareDisplayCapture({ sourceId: options.sourceId, audio });
        // Only a plain false counts as a refusal; an answer of undefined goes on to the capture.
        if (granted === false) return null;
      }
      return navigator.mediaDevices.getDisplayMedia(wish);
    });
    if (!stream) return { ok: false, reason: 'failed', message: 'Окно или экран уже закрыты' };
    if (!audio) dropAudio(stream);
    const [track] = stream.getVideoTracks();
    if (track) {
      shownScreen.begin(track);
      if (options.contentHint) track.contentHint = options.contentHint;
      // A source that can't meet the wish is still worth showing.
      await track.applyConstraints(wish.video).catch(() => undefined);
    }
    return { ok: true, value: captureHandle('screen', stream) };
  } catch (error) {
    return classifyCaptureError(error);
  }
}

/** The computer's sound comes as it is played, without what this page plays itself. */
function screenCaptureConstraints({ frameRate, height, audio }: ScreenOptions) {
  // A missing or NaN rate becomes 30; 29.6 becomes 30, 0 becomes 1 and 144 becomes 60. The `?? 0`
  // is there for the type checker, since `isFinite` has already ruled undefined out.
  const wished = Number.isFinite(frameRate) ? Math.round(frameRate ?? 0) : DEFAULT_FRAME_RATE;
  const rate = Math.min(MAX_FRAME_RATE, Math.max(1, wished));
  const width = height === 720 ? 1280 : 1920;
  const video = {
    frameRate: { ideal: rate, max: rate },
    ...(height && {
      width: { ideal: width, max: width },
      height: { ideal: height, max: height },
    }),
  };
  if (audio !== true) return { video, audio: false };
  const unchanged = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
  return { video, audio: { ...unchanged, restrictOwnAudio: true }, systemAudio: 'include' };
}

function dropAudio(stream: MediaStream): void {
  // `getAudioTracks` returns a new array, so removing tracks inside the loop skips none. They are
  // stopped first because `removeTrack` alone leaves a track capturing.
  for (const track of stream.getAudioTracks()) {
    track.stop();
    stream.removeTrack(track);
  }
}

function captureHandle(kind: CaptureHandle['kind'], stream: MediaStream): CaptureHandle {
  return {
    kind,
    stream,
    // Tracks are looked up at the time of the call, so those added later stop too; a repeated call
    // does nothing more.
    stop() {
      for (const track of stream.getTracks()) track.stop();
    },
  };
}

/**
 * Errors are told apart by name. A screen picker that the user closes arrives as `NotAllowedError`
 * and so counts as `permission-denied`; a missing device is `NotFoundError`, hence `unsupported`;
 * one that can't be read, `NotReadableError`, falls through to `failed`.
 */
function classifyCaptureError(error: unknown): PlatformResult<never> {
  const name = error instanceof Error ? error.name : '';
  const message = errorMessage(error);
  if (name === 'NotAllowedError' || name === 'SecurityError') {
    return { ok: false, reason: 'permission-denied', message };
  }
  if (name === 'NotFoundError' || name === 'NotSupportedError') {
    return { ok: false, reason: 'unsupported', message };
  }
  return { ok: false, reason: 'failed', message };
}

/**
 * The action is called inside the `try`, so an exception thrown before its first await is caught
 * like a rejection.
 */
async function attempt<Value>(action: () => Promise<Value>): Promise<PlatformResult<Value>> {
  try {
    return { ok: true, value: await action() };
  } catch (error) {
    return { ok: false, reason: 'failed', message: errorMessage(error) };
  }
}

function unsupported(message?: string): PlatformResult<never> {
  return { ok: false, reason: 'unsupported', message };
}

function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
