import type { AppPlugin } from '@capacitor/app';
import type { CapacitorHttp, PluginListenerHandle } from '@capacitor/core';
import type { Directory, Encoding, FileInfo } from '@capacitor/filesystem';
import type { ImpactStyle } from '@capacitor/haptics';
import type { KeyboardPlugin } from '@capacitor/keyboard';
import type { LocalNotificationsPlugin } from '@capacitor/local-notifications';
import type { PushNotificationsPlugin } from '@capacitor/push-notifications';
import type { Style } from '@capacitor/status-bar';
import type { RadarProbe, RadarStatus } from '../common/bridge';
import type { OmemoSnapshot } from '../common/omemo-snapshot';

/** The plugins of the Android shell, by the names that they have there. */
export interface PhonePlugins {
  App: AppPlugin;
  /** Fetches and installs new versions of the app itself. */
  ApkInstaller: ApkInstallerService;
  /** Asks servers without the limits of a page. */
  CapacitorHttp: typeof CapacitorHttp;
  Filesystem: FilesystemService;
  Haptics: HapticsService;
  Keyboard: KeyboardPlugin;
  LocalNotifications: LocalNotificationsPlugin;
  PushNotifications: PushNotificationsPlugin;
  StatusBar: StatusBarService;
  /** Microphone, camera and others' sound; during a call also where it is heard. */
  CallAudio: CallAudioService;
  /** Keeps the app reachable while nobody looks at it, and shows calls over everything else. */
  KeepAlive: KeepAliveService;
  /** Keeps the key stores safer than a page can. */
  OmemoStore: OmemoStoreService;
  /** What other apps hand over. */
  Share: ShareService;
  /** The network radar, which the shell runs also while the page sleeps. */
  Radar: RadarService;
}

/** The official one, as far as it is asked; the names of styles are an enumeration too. */
interface StatusBarService {
  setStyle(options: { style: `${Style}` }): Promise<void>;
  setBackgroundColor(options: { color: string }): Promise<void>;
}

/** The official one, whose names of impacts are an enumeration that the page needn't load. */
interface HapticsService {
  impact(options: { style: `${ImpactStyle}` }): Promise<void>;
}

/**
 * It fetches over HTTPS alone, follows no redirect to another host, and ends what has been silent for
 * a minute. Packages lie where only the app can write.
 */
export interface ApkInstallerService {
  /** The text of a successful answer. One above 64 KB is a failure. */
  httpGet(options: { url: string }): Promise<{ body: string }>;
  /**
   * Stores a package in place of any older one, also of one that a reloaded page has left on its way,
   * and judges it before it answers. One with another SHA-256 digest than `sha256` (64 hexadecimal
   * digits, never left out) is deleted, and the call fails with a message that contains
   * "wrong_digest". One with another package name or another signing certificate than the running
   * app is deleted too; there the message contains "foreign_package".
   */
  download(options: { url: string; sha256: string }): Promise<{ path: string; bytes: number }>;
  /**
   * Hands a package that `download` has stored, and no other file, to the system's installer. Where
   * the app may not install packages, it fails with a message that contains
   * "need_install_permission"; with `mayAsk` it also opens the system's setting for that.
   */
  install(options: { path: string; mayAsk: boolean }): Promise<unknown>;
  /** `received` counts bytes; `percent` is 0 while nobody knows the size. */
  addListener(
    event: 'downloadProgress',
    callback: (progress: { received: number; percent: number }) => void,
  ): Promise<PluginListenerHandle>;
}

/** What the application uses of the official one, with its enumerations as plain texts. */
export interface FilesystemService {
  /** A text, or base64 where no encoding is named; the same for writing. */
  readFile(file: PhoneFile & { encoding?: `${Encoding}` }): Promise<{ data: string | Blob }>;
  writeFile(file: PhoneFile & FileContent & { recursive?: boolean }): Promise<unknown>;
  appendFile(file: PhoneFile & FileContent): Promise<unknown>;
  deleteFile(file: PhoneFile): Promise<unknown>;
  /** Replaces a file that has the new name already. */
  rename(names: { from: string; to: string; directory: `${Directory}` }): Promise<unknown>;
  mkdir(folder: PhoneFile & { recursive?: boolean }): Promise<unknown>;
  readdir(folder: PhoneFile): Promise<{ files: FileInfo[] }>;
  stat(file: PhoneFile): Promise<FileInfo>;
}

export interface PhoneFile {
  path: string;
  directory: `${Directory}`;
}

export interface FileContent {
  data: string;
  encoding?: `${Encoding}`;
}

export type PhoneRoute = 'bt' | 'wired' | 'earpiece' | 'speaker';

/** Where a call is heard, where it could be, and what the user has picked. */
export interface RouteReport {
  current: PhoneRoute;
  available: PhoneRoute[];
  user: PhoneRoute | null;
}

/** As everywhere here, the page checks the form of an answer before it counts. */
export interface CallAudioService {
  requestCallPermissions(options: { video: boolean }): Promise<CapturePermissions>;
  openAppSettings(): Promise<unknown>;
  keepMusicPlaying(): Promise<unknown>;
  /** With `mix` other sound goes on beside the call. */
  start(options: { speaker: boolean; mix: boolean }): Promise<RouteReport>;
  stop(): Promise<RouteReport>;
  setSpeaker(options: { on: boolean }): Promise<RouteReport>;
  setMix(options: { mix: boolean }): Promise<RouteReport>;
  /** The call films, or doesn't any more. */
  setCamera(options: { on: boolean }): Promise<unknown>;
  /** With every change, also one that the phone has made by itself. */
  addListener(
    event: 'route',
    callback: (report: RouteReport) => void,
  ): Promise<PluginListenerHandle>;
}

/**
 * Without an answer the client takes a neutral one.
 *
 * The plugin also speaks first, through the page's window:
 * - `orvanta-open-chat`, its detail the chat whose notice was pressed. `takeOpenChat` names that chat
 *   once, also to a page that the press has started.
 * - `orvanta-call-intent` with the detail "accept", and `orvanta-call-decline`, when the user has
 *   answered on the notice of a call. `takeCallAction` says which call.
 * - `__orvantaPushWake()`, a function to call when a push has come: the page sees after its line.
 *
 * A push is a data message. Its `kind` is "message", which says only that something waits, or "call",
 * with `from`, `sid` and `media` as the caller's client has told them to the gateway. A call has to
 * ring as with `showIncomingCall` although the page sleeps or is gone. Android hands every push to one
 * service only, and the official push plugin brings that one: the service of this plugin extends it,
 * passes everything on to it, and takes its place in the manifest.
 */
export interface KeepAliveService {
  /** The service that keeps the app running while nobody looks at it. */
  start(): Promise<unknown>;
  stop(): Promise<unknown>;
  /** Whether the chat server is heard. */
  noteXmpp(state: { online: boolean }): Promise<unknown>;
  batteryOptimizationState(): Promise<{ ignoring?: boolean } | null>;
  requestIgnoreBatteryOptimization(): Promise<unknown>;
  /** Some makers let only chosen apps start by themselves. */
  openAutostartSettings(): Promise<unknown>;
  /** Whether another app, or the lock screen, lies over this one. */
  appCovered(): Promise<{ covered?: boolean }>;
  /** Takes the place of the notice with the same id. */
  showMessageNotification(notice: MessageNotice): Promise<unknown>;
  hideMessageNotification(notice: { id: number }): Promise<unknown>;
  /** The chat whose notice the user has pressed; asked again, it has forgotten. */
  takeOpenChat(): Promise<{ peer?: string } | null>;
  /** `sid` comes back with what the user presses. */
  showIncomingCall(call: {
    from: string;
    name: string;
    video: boolean;
    sid: string;
  }): Promise<unknown>;
  hideIncomingCall(): Promise<unknown>;
  /** What the user has pressed on the last notice of a call; asked again, it has forgotten. */
  takeCallAction(): Promise<CallAction | null>;
  /** A file of the app, for calls that come while the page sleeps. */
  setCallSound(options: { asset: string }): Promise<unknown>;
  callDiagnostics(): Promise<CallDiagnostics>;
  /** Where the user allows calls to cover the lock screen. */
  openFullScreenIntentSettings(): Promise<unknown>;
  telecomStatus(): Promise<TelecomStatus>;
  setTelecomEnabled(choice: { enabled: boolean }): Promise<TelecomStatus>;
  /** The phone's address for pushes, once it has one. */
  pushToken(): Promise<{ token?: string } | null>;
  lockscreenState(): Promise<{ overLockscreen?: boolean }>;
  exitLockscreen(): Promise<unknown>;
  /** Why the shell itself has ended last. */
  lastCrash(): Promise<{ text?: string } | null>;
  /** What the system's bars cover of the page. */
  screenInsets(): Promise<Partial<ScreenInsets> | null>;
}

export interface CallAction {
  action: 'accept' | 'decline';
  /** As `showIncomingCall` or the push has named them. */
  sid: string;
  from: string;
}

export interface MessageNotice {
  id: number;
  title: string;
  body: string;
  /** The chat that it opens. */
  peer: string;
  /** Whether it may be heard, or only seen. */
  ring: boolean;
}

/** What stands between a phone and the calls to it. */
export interface CallDiagnostics {
  notificationsEnabled: boolean;
  /** Whether a call may cover the lock screen. */
  fullScreenIntent: boolean;
  /** In the phone's own words. */
  callChannel?: string;
  manufacturer: string;
  /** When a push last woke the phone, if one ever did. */
  lastPushAt?: number;
  lastPushAgoMin?: number;
  lastPushKind?: string;
  /** How seldom the system lets the app work; the higher, the worse. */
  standbyBucket?: number;
}

/** Whether the phone can lead the app's calls like its own, and does. */
export interface TelecomStatus {
  supported: boolean;
  enabled: boolean;
}

/** In the page's pixels. */
export interface ScreenInsets {
  top: number;
  bottom: number;
  left: number;
  right: number;
}

export interface RadarService {
  getStatus(): Promise<RadarStatus>;
  probe(): Promise<RadarProbe>;
  setEnabled(choice: { enabled: boolean }): Promise<unknown>;
  setAccount(owner: { account: string }): Promise<unknown>;
}

/**
 * One snapshot per account, in files of the app that no backup takes along. A snapshot is on the disk,
 * flushed, before `save` answers, and until then the older one stays whole. Refused are other keys or
 * another device than the stored ones, a lower revision, and the same revision with other content.
 * Answers are records with `ok`. One that refuses also has an `error`, which the user's way out of it
 * depends on: "OMEMO_STORE_INVALID" for what can't be read or isn't a snapshot,
 * "OMEMO_STORE_RECOVERY_REQUIRED" where there is something of one but none whole, "OMEMO_STORE_REVISION_CONFLICT" for
 * a revision that isn't newer, and "OMEMO_STORE_IDENTITY_CHANGED" for other keys.
 */
interface OmemoStoreService {
  /** Also answers `snapshot`, null only where the account has never had one. */
  load(request: { account: string }): Promise<unknown>;
  save(request: { account: string; snapshot: OmemoSnapshot }): Promise<unknown>;
  /** Makes room for new keys, and keeps the old ones under another name. */
  setAside(request: { account: string }): Promise<unknown>;
}

interface ShareService {
  addListener(
    event: 'shareReceived',
    callback: (share: ReceivedShare) => void,
  ): Promise<PluginListenerHandle>;
  /** The share that started the app. */
  takePending(): Promise<ReceivedShare | null | undefined>;
}

export interface ReceivedShare {
  url?: string;
  text?: string;
  subject?: string;
  at?: number;
}

interface CapturePermissions {
  microphone: boolean;
  camera: boolean;
  /** The system doesn't ask any more, so only its settings help. */
  needsSettings?: boolean;
}
