import { create } from 'zustand';
import { micConstraints } from '../../media/own/capture';
import { listMediaDevices } from '../../media/own/devices';
import { cameraErrorText } from '../../media/own/explain-camera';
import { askPhonePermissions, keepPhoneMusicPlaying } from '../../media/own/phone';
import { openDevices } from '../../media/own/recording';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';
import { createZoomLoop } from './zoom-loop';

const PICTURE = { width: { ideal: 1280 }, height: { ideal: 720 } };
const FILM = { ...PICTURE, frameRate: { ideal: 30 } };
/** As it is, music included; a phone that cleans the sound would silence other apps for it. */
const PLAIN_SOUND = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
/** So long a phone needs to let go of one camera before it opens the other. */
const CAMERA_CHANGE_MS = 350;
const BADGE_MS = 900;
const ZOOM_STEP = 0.1;

const BUSY_FILMING = 'Во время записи камеру поменять нельзя. Остановите запись, потом поменяйте.';
const NO_OTHER_CAMERA = 'Другой камеры нет.';
const CAMERA_GONE = 'Камера отключилась. Подключите её и попробуйте снова.';
const NO_SOUND = 'Микрофон недоступен. Запись будет без звука.';

type Facing = 'environment' | 'user';

interface ZoomRange {
  min: number;
  max: number;
  step: number;
  value: number;
}

/** What only phones' cameras can do. */
interface CameraAbilities extends MediaTrackCapabilities {
  torch?: boolean;
  zoom?: Partial<ZoomRange>;
}

interface CameraSettings extends MediaTrackConstraintSet {
  torch?: boolean;
  zoom?: number;
}

interface CameraState {
  phase: 'opening' | 'ready' | 'flipping' | 'failed';
  /** Camera and microphone, since they are open. */
  stream: MediaStream | null;
  /** What is wrong, and what to do about it. */
  trouble: string;
  facing: Facing;
  /** Only what the user sees is turned round, never the film. */
  isMirrored: boolean;
  torch: 'missing' | 'off' | 'on';
  zoom: ZoomRange | null;
  /** For a moment after each change. */
  isZoomShown: boolean;
  hasSound: boolean;
}

const CLOSED = {
  phase: 'opening',
  stream: null,
  trouble: '',
  facing: 'environment',
  isMirrored: false,
  torch: 'missing',
  zoom: null,
  isZoomShown: false,
} as const;

/** Who has filmed without sound does so again. */
let wantsSound = true;

export type NoteCamera = ReturnType<typeof createNoteCamera>;

/** The camera of a video note, with its microphone. */
export function createNoteCamera() {
  const useCamera = create<CameraState>()(() => ({ ...CLOSED, hasSound: wantsSound }));
  const { getState: get, setState: set } = useCamera;
  let signal = AbortSignal.abort();
  let isFilming = false;
  let badge: ReturnType<typeof setTimeout> | undefined;

  const picture = () => get().stream?.getVideoTracks()[0];
  const sound = () => get().stream?.getAudioTracks() ?? [];

  function show(track: MediaStreamTrack, microphones: readonly MediaStreamTrack[]): void {
    for (const microphone of microphones) {
      microphone.onended = () => set({ hasSound: false, trouble: NO_SOUND });
    }
    set({
      stream: new MediaStream([track, ...microphones]),
      hasSound: microphones.length > 0,
    });
  }

  function showCamera(track: MediaStreamTrack, microphones: readonly MediaStreamTrack[]): void {
    track.onended = () => {
      // A film of which only the sound goes on is none: it ends here, and can be sent.
      if (isFilming) stopAll(get().stream?.getTracks());
      else set({ phase: 'failed', trouble: CAMERA_GONE });
    };
    show(track, microphones);
    readAbilities(track);
    set({ phase: 'ready' });
  }

  function readAbilities(track: MediaStreamTrack): void {
    const { torch, zoom }: CameraAbilities = track.getCapabilities?.() ?? {};
    const { min, max = 0, step } = zoom ?? {};
    const canZoom = min !== undefined && max > min;
    set({
      torch: torch && get().facing === 'environment' ? 'off' : 'missing',
      zoom: canZoom ? { min, max, step: step || ZOOM_STEP, value: min } : null,
    });
  }

  /** What isn't named again, the camera takes back. */
  async function adjust(changes: CameraSettings): Promise<void> {
    const { torch, zoom } = get();
    const light = torch === 'on' ? { torch: true } : {};
    const distance = zoom && zoom.value > zoom.min ? { zoom: zoom.value } : {};
    await picture()?.applyConstraints({ advanced: [{ ...light, ...distance, ...changes }] });
  }

  const applyZoom = createZoomLoop(
    (zoom) => adjust({ zoom }),
    (error) => {
      appLog.warn('media', 'poop zoom failed', error);
      set({ zoom: null });
    },
  );

  async function openFirst(): Promise<MediaStream> {
    const { videoInputId } = useSettings.getState();
    const isChosen = videoInputId !== '' && videoInputId !== 'default';
    const camera = isChosen
      ? { deviceId: { ideal: videoInputId } }
      : { facingMode: { ideal: get().facing } };
    const video = { ...FILM, ...camera };
    if (!wantsSound) return openDevices({ video }, signal);
    try {
      return await openDevices({ video, audio: await plainSound() }, signal);
    } catch (error) {
      signal.throwIfAborted();
      // Perhaps only the microphone is missing.
      const silent = await openDevices({ video }, signal).catch(() => null);
      if (!silent) throw error;
      set({ trouble: NO_SOUND });
      return silent;
    }
  }

  async function turnTo(facing: Facing): Promise<void> {
    const track = picture();
    if (!track) return;
    const changes = { facing, isMirrored: facing === 'user' };
    if (await canTurn(track, facing)) {
      set({ phase: 'ready', ...changes });
      readAbilities(track);
      return;
    }
    const other = await otherCamera(track, facing);
    signal.throwIfAborted();
    if (isFilming || !other) {
      const phase = track.readyState === 'live' ? 'ready' : 'failed';
      set({ phase, trouble: isFilming ? BUSY_FILMING : NO_OTHER_CAMERA });
      return;
    }
    track.stop();
    await new Promise((resolve) => setTimeout(resolve, CAMERA_CHANGE_MS));
    const stream = await openDevices({ video: { ...FILM, ...other } }, signal).catch(() => {
      const video = { ...PICTURE, facingMode: { ideal: facing } };
      return openDevices({ video }, signal);
    });
    set(changes);
    showCamera(cameraOf(stream), sound());
  }

  return {
    use: useCamera,

    /** Opens it as it is at first, for as long as the signal lasts. */
    async open(owner: AbortSignal): Promise<void> {
      signal = owner;
      stopAll(get().stream?.getTracks());
      set({ ...CLOSED, hasSound: wantsSound });
      try {
        await askPhonePermissions(true);
        const stream = await openFirst();
        const track = cameraOf(stream);
        set({ facing: facingOf(track) ?? CLOSED.facing });
        showCamera(track, stream.getAudioTracks());
        keepMusic(0, 200, 800);
      } catch (error) {
        if (signal.aborted) return;
        appLog.warn('media', 'poop note camera failed', error);
        set({ phase: 'failed', trouble: cameraErrorText(error) });
      }
    },

    /** While it is filmed, neither camera nor microphone can be exchanged for another. */
    setFilming(filming: boolean): void {
      isFilming = filming;
    },

    async flip(): Promise<void> {
      const { phase, facing } = get();
      if (!picture() || phase === 'opening' || phase === 'flipping') return;
      set({ phase: 'flipping', trouble: '' });
      try {
        await turnTo(facing === 'environment' ? 'user' : 'environment');
      } catch (error) {
        if (signal.aborted) return;
        appLog.warn('media', 'poop flip camera failed', error);
        set({ phase: 'failed', trouble: cameraErrorText(error, true) });
      }
    },

    mirror(): void {
      set({ isMirrored: !get().isMirrored });
    },

    async toggleTorch(): Promise<void> {
      const isOn = get().torch === 'on';
      try {
        await adjust({ torch: !isOn });
        set({ torch: isOn ? 'off' : 'on' });
      } catch (error) {
        appLog.warn('media', 'poop torch failed', error);
        set({ torch: 'missing' });
      }
    },

    setZoom(wanted: number): void {
      const { zoom } = get();
      if (!zoom) return;
      const value = Math.min(zoom.max, Math.max(zoom.min, wanted));
      if (Math.abs(value - zoom.value) < zoom.step / 2) return;
      set({ zoom: { ...zoom, value }, isZoomShown: true });
      clearTimeout(badge);
      badge = setTimeout(() => set({ isZoomShown: false }), BADGE_MS);
      applyZoom(value);
    },

    async toggleSound(): Promise<void> {
      const track = picture();
      wantsSound = !get().hasSound;
      set({ hasSound: wantsSound, trouble: '' });
      if (isFilming) {
        for (const microphone of sound()) microphone.enabled = wantsSound;
        return;
      }
      stopAll(sound());
      if (!track) return;
      if (!wantsSound) {
        show(track, []);
        return;
      }
      try {
        const stream = await openDevices({ audio: await plainSound() }, signal);
        const now = picture();
        stopAll(sound());
        // Pressed once more meanwhile.
        if (!get().hasSound || !now) stopAll(stream.getTracks());
        else show(now, stream.getAudioTracks());
        keepMusic(0, 200);
      } catch (error) {
        if (signal.aborted) return;
        appLog.warn('media', 'poop mic failed', error);
        set({ hasSound: false, trouble: NO_SOUND });
      }
    },
  };
}

async function plainSound(): Promise<MediaTrackConstraints> {
  const { audio } = await micConstraints();
  return { ...(typeof audio === 'object' && audio), ...PLAIN_SOUND };
}

function cameraOf(stream: MediaStream): MediaStreamTrack {
  const [track] = stream.getVideoTracks();
  if (!track) throw new DOMException('a stream without a picture', 'NotFoundError');
  return track;
}

/** Some phones turn to the other camera without a new track, also in the middle of a film. */
async function canTurn(track: MediaStreamTrack, facing: Facing): Promise<boolean> {
  try {
    await track.applyConstraints({ ...FILM, facingMode: { exact: facing } });
    return track.readyState === 'live';
  } catch {
    return false;
  }
}

/** Computers' cameras don't say where they look: there it is the next in the list, if any. */
async function otherCamera(
  track: MediaStreamTrack,
  facing: Facing,
): Promise<MediaTrackConstraints | null> {
  if (facingOf(track)) return { facingMode: { exact: facing } };
  const cameras = (await listMediaDevices()).filter(({ kind }) => kind === 'videoinput');
  const at = cameras.findIndex(({ deviceId }) => deviceId === track.getSettings().deviceId);
  const next = cameras[(at + 1) % cameras.length];
  return next && cameras.length > 1 ? { deviceId: { exact: next.deviceId } } : null;
}

function facingOf(track: MediaStreamTrack): Facing | undefined {
  const { facingMode } = track.getSettings();
  return facingMode === 'user' || facingMode === 'environment' ? facingMode : undefined;
}

function stopAll(tracks: readonly MediaStreamTrack[] = []): void {
  for (const track of tracks) track.stop();
}

function keepMusic(...delaysMs: number[]): void {
  for (const delayMs of delaysMs) setTimeout(keepPhoneMusicPlaying, delayMs);
}
