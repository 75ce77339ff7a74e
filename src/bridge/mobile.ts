import type { RadarProbe, RadarStatus } from '../common/bridge';

/** What the Android shell's runtime puts on the page, as far as the client asks for it. */
export interface MobileRuntime {
  isNativePlatform(): boolean;
  getPlatform(): string;
  /** The phone's Back, and the app's way from and to the background. */
  App?: {
    addListener(event: 'backButton' | 'resume', callback: () => void): Promise<ListenerHandle>;
    minimizeApp(): Promise<void>;
  };
  Haptics?: { impact(options: { style: 'LIGHT' | 'MEDIUM' | 'HEAVY' }): Promise<void> };
  /** Microphone, camera and others' sound; during a call also where it is heard. */
  CallAudio?: CallAudioService;
  /** Keeps the app reachable while nobody looks at it, and shows calls over everything else. */
  KeepAlive?: KeepAliveService;
  /** Asks servers without the limits of a page. */
  Http?: { get(options: NativeRequest): Promise<NativeResponse> };
  /** What other apps hand over. */
  Share?: {
    addListener(
      event: 'shareReceived',
      callback: (share: ReceivedShare) => void,
    ): Promise<ListenerHandle>;
    /** The share that started the app. */
    takePending(): Promise<ReceivedShare | null | undefined>;
  };
  /** The network radar, which the shell runs also while the page sleeps. */
  Radar?: RadarService;
}

/** What concerns routes answers with a report of them, whose form is checked. */
export interface CallAudioService {
  requestCallPermissions(options: { video: boolean }): Promise<CapturePermissions>;
  openAppSettings(): Promise<unknown>;
  keepMusicPlaying?(): Promise<unknown>;
  /** With `mix` other sound goes on beside the call. */
  start(options: { speaker: boolean; mix: boolean }): Promise<unknown>;
  stop(): Promise<unknown>;
  setSpeaker(options: { on: boolean }): Promise<unknown>;
  setMix(options: { mix: boolean }): Promise<unknown>;
  /** The call films, or doesn't any more. */
  setCamera(options: { on: boolean }): Promise<unknown>;
  addListener(event: 'route', callback: (report: unknown) => void): Promise<ListenerHandle>;
}

export interface KeepAliveService {
  /** Whether another app, or the lock screen, lies over this one. */
  appCovered(): Promise<{ covered?: boolean }>;
  /** `sid` comes back with what the user presses. */
  showIncomingCall(call: {
    from: string;
    name: string;
    video: boolean;
    sid: string;
  }): Promise<unknown>;
  hideIncomingCall(): Promise<unknown>;
  /** What the user has pressed on the last notice of a call; asked again, it has forgotten. */
  takeCallAction(): Promise<unknown>;
  /** A file of the app, for calls that come while the page sleeps. */
  setCallSound(options: { asset: string }): Promise<unknown>;
  lockscreenState(): Promise<{ overLockscreen?: boolean }>;
  exitLockscreen(): Promise<unknown>;
}

export interface RadarService {
  getStatus(): Promise<RadarStatus>;
  probe(): Promise<RadarProbe>;
  setEnabled(choice: { enabled: boolean }): Promise<unknown>;
  setAccount(owner: { account: string }): Promise<unknown>;
}

interface CapturePermissions {
  microphone: boolean;
  camera: boolean;
  /** The system doesn't ask any more, so only its settings help. */
  needsSettings?: boolean;
}

export interface NativeRequest {
  url: string;
  connectTimeout: number;
  readTimeout: number;
  responseType: 'arraybuffer' | 'text' | 'json';
  disableRedirects: boolean;
}

export interface NativeResponse {
  status?: number;
  headers?: Record<string, string | string[]>;
  /** For "arraybuffer" base64 text, or a record that has it as `data`. */
  data?: unknown;
}

export interface ReceivedShare {
  url?: string;
  text?: string;
  subject?: string;
  at?: number;
}

interface ListenerHandle {
  remove(): unknown;
}

/** The runtime of the Android shell, or null in every other build. */
export function getMobileRuntime(): MobileRuntime | null {
  return isNativeAndroid() ? (runtimeOfPage() ?? null) : null;
}

/** Whether the page runs inside the Android shell; a runtime that fails to say so counts as no. */
export function isNativeAndroid(): boolean {
  try {
    const runtime = runtimeOfPage();
    return runtime?.isNativePlatform() === true && runtime.getPlatform() === 'android';
  } catch {
    return false;
  }
}

function runtimeOfPage(): MobileRuntime | undefined {
  return (globalThis as { orvantaMobile?: MobileRuntime }).orvantaMobile;
}
