import type { OmemoSnapshot } from './omemo-snapshot';

/**
 * The one contract between the page and the host: every member stands here once, with its kind,
 * arguments and answer. Preload script, host handlers, substitutes and client are checked against
 * it. Everything that crosses is plain data.
 */
export const BRIDGE_MEMBERS = {
  logWrite: message<[line: string]>(),
  logOpenFolder: request<[], string>(),
  logPath: request<[], string>(),

  profileLoad: request<[], HostProfile>(),
  profileSaveSettings: request<[settings: SettingsRecord], { path: string; updatedAt: string }>(),
  profileSaveAccount: request<[account: SavedAccount | null], SavedAccountAnswer>(),
  profileClearAccount: request<[], { ok: true }>(),
  profileOpenFolder: request<[], string>(),
  profilePath: request<[], string>(),

  omemoLoad: request<[accountBare: string], OmemoLoadAnswer>(),
  omemoSave: request<[accountBare: string, snapshot: OmemoSnapshot], OmemoSaveAnswer>(),
  /** Makes room for new keys where the stored ones can't be read, and keeps those. */
  omemoSetAside: request<[accountBare: string], Done>(),

  historyGetAll: request<[accountBare: string], HistoryAnswer>(),
  historyPut: request<[accountBare: string, chatKey: string, messages: readonly unknown[]], Done>(),
  historyDelete: request<[accountBare: string, chatKey: string], Done>(),
  // The same three in small steps, because a list of thousands would stop both sides for too long.
  historyKeys: request<[accountBare: string], { ok: true; chatKeys: string[] } | Failure>(),
  historyRead: request<
    [accountBare: string, chatKey: string, first: number, isDoubtful?: boolean],
    HistoryPiece | Failure
  >(),
  historyEdit: request<
    [accountBare: string, chatKey: string, edit: HistoryEdit],
    { ok: true; state: string } | Failure
  >(),

  // Sealed files of messages, as the server has them, in pieces under names of the page's own.
  keptList: request<[accountBare: string], { ok: true; pieces: KeptPiece[] } | Failure>(),
  keptRead: request<
    [accountBare: string, name: string],
    { ok: true; bytes: Uint8Array<ArrayBuffer> } | Failure
  >(),
  /** Refused where the space is needed for other things. */
  keptWrite: request<[accountBare: string, name: string, bytes: Uint8Array<ArrayBuffer>], Done>(),
  keptDelete: request<[accountBare: string, names: readonly string[]], Done>(),

  /** Whether the system could show one at all. */
  notifyIsSupported: request<[], boolean>(),
  notifyShow: request<[notice: NotifyRequest], { ok: boolean }>(),
  /** Takes the notification of a chat away. */
  notifyClose: request<[peerJid: string], { ok: boolean }>(),
  onNotifyClick: subscription<[click: { peerJid: string }]>(),
  windowFlash: request<[on?: boolean], { ok: boolean }>(),
  windowFocus: request<[], { ok: boolean }>(),
  windowIsFocused: request<[], boolean>(),
  windowMinimize: request<[], { ok: boolean }>(),
  windowToggleMaximize: request<[], { ok: boolean; maximized: boolean }>(),
  windowClose: request<[], { ok: boolean }>(),
  windowIsMaximized: request<[], boolean>(),
  onWindowMaximized: subscription<[maximized: boolean]>(),
  windowTitleBar: request<[mode: unknown], { ok: true }>(),
  setOpenAtLogin: request<[on: boolean], { ok: true; openAtLogin: boolean } | Failure>(),
  getOpenAtLogin: request<[], { openAtLogin: boolean }>(),
  setCloseToTray: request<[on: boolean], { ok: true; closeToTray: boolean }>(),
  getCloseToTray: request<[], { closeToTray: boolean }>(),
  clipboardReadText: request<[], string>(),
  clipboardWriteText: request<[text: string], boolean>(),
  takeInstallerPrefs: request<[], InstallerPrefs | null>(),

  onOsResume: subscription<[]>(),
  /** The host waits for the callback's promise, for 4 s at most, before it ends. */
  onAppFlush: subscription<[], Promise<void>>(),

  netFetch: request<[request: NetFetchRequest], NetFetchResult>(),
  saveFile: request<[request: SaveFileRequest], SaveFileResult>(),
  // The same two in pieces, for files of any size. What a page leaves open ends with the page.
  /** `start`: so many bytes are here already. A server that doesn't care answers with the whole. */
  fileFetchOpen: request<[url: string, start: number], OpenedFetch | FetchRefusal>(),
  fileFetchRead: request<[id: number], FetchedPiece | Failure>(),
  fileFetchClose: message<[id: number]>(),
  fileSaveOpen: request<[fileName: string], { ok: true; id: number } | UnsavedFile>(),
  fileSaveWrite: request<[id: number, piece: Uint8Array], Done>(),
  /** Only now the file takes its name, and an older one of that name is gone. */
  fileSaveFinish: request<[id: number], SaveFileResult>(),
  fileSaveCancel: message<[id: number]>(),

  updateGetState: request<[], UpdateState>(),
  updateCheck: request<[], Done>(),
  updateDownload: request<[], Done>(),
  updateInstall: request<[], Done>(),
  onUpdateState: subscription<[state: UpdateState]>(),

  listDisplaySources: request<[], DisplaySource[]>(),
  prepareDisplayCapture: request<[choice: DisplayCaptureChoice], boolean>(),

  radarGetStatus: request<[], RadarStatus>(),
  radarProbe: request<[], RadarProbeResult>(),
  radarSetEnabled: request<[on: boolean], { ok: true; enabled: boolean }>(),
  radarSetAccount: request<[account: string], { ok: true }>(),

  linkScreens: request<[], LinkScreen[]>(),
  linkUseScreen: request<[sourceId: string], boolean>(),
  linkArm: request<[on: boolean], boolean>(),
  linkInput: request<[event: LinkInputEvent], boolean>(),
  linkTunnels: request<[], TunnelStatus>(),
  linkTunnelStart: request<[kind: 'ssh' | 'tailscale'], TunnelStartResult>(),
  linkTunnelOpen: request<[text: string], boolean>(),

  appSoundStart: request<[], boolean>(),
  appSoundStop: request<[], true>(),
  onAppSoundPcm: subscription<[chunk: Uint8Array]>(),
  onAppSoundEnd: subscription<[reason: 'stopped' | 'notfound' | 'failed']>(),
};

/** The version of this contract, not of the application. */
export const BRIDGE_VERSION = '0.1.0';

/** The name under which the page finds the bridge. */
export const BRIDGE_GLOBAL = 'ruredazidar';

type Members = typeof BRIDGE_MEMBERS;
export type BridgeMember = keyof Members;
type NamesOf<Kind extends MemberKind> = {
  [Name in BridgeMember]: Members[Name]['kind'] extends Kind ? Name : never;
}[BridgeMember];
export type RequestName = NamesOf<'request'>;
export type MessageName = NamesOf<'message'>;
export type SubscriptionName = NamesOf<'subscription'>;

/** What the page sees. Builds without a host offer only some members: test before use. */
export type PlatformBridge = {
  /** The operating system as its runtime names it; "win32" is the desktop build. */
  readonly platform: string;
  readonly version: string;
} & { [Name in BridgeMember]: Members[Name]['call'] };

/** The arguments of a member, and what its event hands to a subscriber. */
export type BridgeArguments<Name extends BridgeMember> = Members[Name]['args'];

/** What the host must answer to a request. */
export type BridgeAnswer<Name extends RequestName> = Members[Name]['answer'];

/** The host's side: the page is a stranger, so every argument arrives as unknown. */
export type HostHandlers<Names extends RequestName | MessageName = RequestName | MessageName> = {
  [Name in Names]: (
    ...args: unknown[]
  ) => Name extends RequestName ? BridgeAnswer<Name> | Promise<BridgeAnswer<Name>> : void;
};

export type SettingsRecord = Record<string, unknown>;
export type Failure = { ok: false; error: string };
export type Done = { ok: true } | Failure;

export interface SavedAccount {
  user: string;
  domain: string;
  /** From the host only when it is remembered; "" when the system can't reveal it. */
  password?: string;
  rememberPassword: boolean;
  autoLogin: boolean;
}

export interface HostProfile {
  path: string;
  settings: SettingsRecord;
  account: SavedAccount | null;
  updatedAt: string;
}

export type SavedAccountAnswer = { ok: true; path: string; account?: SavedAccount };

export type OmemoLoadAnswer =
  | { ok: true; snapshot: OmemoSnapshot | null; path?: string; minimumSequence?: number }
  | { ok: false; snapshot: null; error: string; path?: string };
export type OmemoSaveAnswer =
  { ok: true; path?: string; bytes?: number } | { ok: false; error: string; path?: string };

export type HistoryAnswer = {
  ok: boolean;
  /** Chat key to that chat's messages, as the client wrote them. */
  chats: Record<string, unknown[]>;
  error?: string;
};

/** Some messages of a chat, in order. */
export interface HistoryPiece {
  ok: true;
  /** Names the stored list; an edit counts on it. */
  state: string;
  /** A JSON array, packed with gzip: records, and even text, would hold up both sides. */
  messages: Uint8Array<ArrayBuffer>;
  /** Where the next piece begins; null behind the last one. */
  next: number | null;
}

/** One change of a stored list: from `at` on, `remove` messages give way to `messages`. */
export interface HistoryEdit {
  /** The list that is meant, or null for whatever is there. */
  state: string | null;
  at: number;
  remove: number;
  /** A JSON array. */
  messages: string;
  /** Many new messages come in several parts; the last one makes the change. */
  part: number;
  parts: number;
}

export interface KeptPiece {
  name: string;
  bytes: number;
  /** In milliseconds since the epoch. */
  writtenAt: number;
}

export interface NotifyRequest {
  title: string;
  body: string;
  /** The chat that a click opens. Its next notification takes the place of this one. */
  peerJid?: string;
}

export interface InstallerPrefs {
  look?: 'gold' | 'pastel' | 'metal' | 'magic';
  motion?: 'full' | 'light' | 'off';
  openAtLogin?: boolean;
  closeToTray?: boolean;
  /** The version of the user agreement that was accepted. */
  agreement?: string;
}

export interface NetFetchRequest {
  url: string;
  responseType?: 'json' | 'text' | 'arrayBuffer';
}

export interface NetFetchResult {
  ok: boolean;
  status?: number;
  error?: string;
  json?: unknown;
  text?: string;
  base64?: string;
  contentType?: string;
}

export interface OpenedFetch {
  ok: true;
  id: number;
  /** 206 where the server begins at `start`. */
  status: number;
  contentType: string;
  /** What the server says of it. */
  size?: number;
}

export interface FetchRefusal {
  ok: false;
  /** 'refused': the address, or one that it leads to, isn't public. */
  problem: 'refused' | 'status' | 'network';
  error: string;
  /** The server's answer, when there was one. */
  status?: number;
}

export interface FetchedPiece {
  ok: true;
  bytes: Uint8Array<ArrayBuffer>;
  isLast: boolean;
}

export interface SaveFileRequest {
  dataBase64: string;
  fileName: string;
  mime: string;
}

export type SaveFileResult = { ok: true; path: string; bytes: number } | UnsavedFile;
export type UnsavedFile =
  | { ok: false; canceled: true }
  /** `reason` is there where the user can do something about it. */
  | { ok: false; canceled?: false; error: string; reason?: 'no_space' | 'no_access' };

export interface UpdateState {
  status: 'idle' | 'checking' | 'available' | 'none' | 'downloading' | 'ready' | 'error';
  version?: string;
  percent?: number;
  /** KiB per second. */
  speed?: number;
  message?: string;
  notes?: string;
}

export interface DisplaySource {
  id: string;
  name: string;
  kind: 'screen' | 'window';
  /** A picture as a data URL, as is `appIcon`. */
  thumbnail: string;
  appIcon: string | null;
}

export interface DisplayCaptureChoice {
  sourceId: string;
  audio: boolean;
}

export interface RadarStatus {
  enabled: boolean;
  lastVerdict: string;
  lastProbeAt: number;
  lastOperator: string;
  lastReport: string;
  history: string;
  account: string;
  queued: number;
}

export interface RadarProbeResult {
  who: string;
  timestamp: string;
  operator: string;
  isCellular: boolean;
  isWifi: boolean;
  isVpn: boolean;
  verdictCode: string;
  verdictLabel: string;
  targets: { label: string; hit: { ok: boolean; ms?: number; detail: string } }[];
  rawReport: string;
}

/** The same as screens show it. */
export type RadarProbe = Omit<RadarProbeResult, 'targets'> & {
  targets: { label: string; ok: boolean; ms?: number; detail: string }[];
};

export interface LinkScreen {
  id: string;
  name: string;
  bounds: { x: number; y: number; width: number; height: number } | null;
}

export type LinkInputEvent =
  | { op: 'move'; x: number; y: number }
  | { op: 'click'; x: number; y: number; b: 1 | 2 | 3 | 4 }
  | { op: 'key'; vk: number; down: boolean };

export interface TunnelStatus {
  platform: string;
  sshText: string;
  sshError: string;
  tsFound: boolean;
  tsText: string;
  tsError: string;
}

export interface TunnelStartResult {
  text: string;
  error: string;
  code: number | null;
}

type MemberKind = 'request' | 'message' | 'subscription';

/** Only `kind` exists at run time; the other fields carry types. */
interface Member<Kind extends MemberKind, Args extends unknown[], Answer, Call> {
  readonly kind: Kind;
  readonly args: Args;
  readonly answer: Answer;
  readonly call: Call;
}

function request<Args extends unknown[], Answer>() {
  return { kind: 'request' } as Member<'request', Args, Answer, (...args: Args) => Promise<Answer>>;
}

function message<Args extends unknown[]>() {
  return { kind: 'message' } as Member<'message', Args, void, (...args: Args) => void>;
}

function subscription<Args extends unknown[], Answer = void>() {
  return { kind: 'subscription' } as Member<
    'subscription',
    Args,
    Answer,
    (callback: (...args: Args) => Answer) => () => void
  >;
}
