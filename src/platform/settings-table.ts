import type { SettingsRecord } from '../common/bridge';
import type { SealedSetting } from '../common/sealed-settings';
import { ASSISTANT_DEFAULTS, normalizeAssistantPrefs } from './assistant-prefs';
import { BuildConfig } from './build';
import { defaultLook, normalizeLook, normalizeMotion } from './look-palettes';
import {
  ifRecord,
  ifText,
  normalizeCabinPeople,
  normalizeNoiseSuppression,
  readBoolean,
  readName,
  readPercent,
  readText,
  readTexts,
  readTrimmed,
  readTrustMap,
  usableBotToken,
} from './setting-values';

/** All that is to be said about one setting. */
type SettingRule<Value, Key> = readonly [
  initial: NoInfer<Value>,
  /** The stored value in its usable form and range; undefined leaves the present value. */
  read: (stored: unknown) => Value | undefined,
  /** Whether the profile's value counts at the start, or only the one this client has stored. */
  source: 'profile' | 'client',
  /** Whether the profile gets a copy; the host reads some of them before the window opens. */
  copy: 'mirrored' | 'unmirrored',
  /** A sealed one is a secret that the desktop host keeps and client storage never sees there. */
  secrecy: Key extends SealedSetting ? 'sealed' : 'plain',
];

/** Every setting with its rules. The settings' type and all storing and reading follow from here. */
export const SETTINGS = defineSettings({
  appLook: ['space', () => 'space', 'profile', 'mirrored', 'plain'],
  look: [defaultLook(), ifRecord(normalizeLook), 'profile', 'mirrored', 'plain'],
  motion: ['full', ifText(normalizeMotion), 'profile', 'mirrored', 'plain'],
  orv: [
    { ...ASSISTANT_DEFAULTS },
    ifRecord(normalizeAssistantPrefs),
    'profile',
    'mirrored',
    'plain',
  ],
  passportRelayUrl: ['', readTrimmed, 'profile', 'mirrored', 'plain'],
  /** What the relay knows each account by, as a JSON record. */
  passportTokens: ['', readText, 'profile', 'mirrored', 'sealed'],
  audioInputId: ['default', readText, 'profile', 'mirrored', 'plain'],
  audioOutputId: ['default', readText, 'profile', 'mirrored', 'plain'],
  videoInputId: ['default', readText, 'profile', 'mirrored', 'plain'],
  startMinimized: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  openAtLogin: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  closeToTray: [true, readBoolean, 'client', 'mirrored', 'plain'],
  disableHardwareAcceleration: [false, readBoolean, 'client', 'mirrored', 'plain'],
  showNotifications: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  soundOnMessage: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  soundOnStart: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  messageSoundId: ['msg-orvanta-beep', readName, 'profile', 'mirrored', 'plain'],
  callSoundId: ['call-telemetry', readName, 'profile', 'mirrored', 'plain'],
  soundsPicked: [false, readBoolean, 'profile', 'mirrored', 'plain'],
  msgVolume: [85, readPercent, 'profile', 'mirrored', 'plain'],
  ringVolume: [100, readPercent, 'profile', 'mirrored', 'plain'],
  /** The volumes that the user has set, whose old defaults are no longer replaced. */
  volumesPicked: [[], readTexts, 'profile', 'mirrored', 'plain'],
  callVolume: [100, readPercent, 'profile', 'mirrored', 'plain'],
  musicVolume: [100, readPercent, 'profile', 'mirrored', 'plain'],
  noiseSuppression: ['normal', ifText(normalizeNoiseSuppression), 'profile', 'mirrored', 'plain'],
  cabinMicMuted: [false, readBoolean, 'profile', 'mirrored', 'plain'],
  cabinListenOnly: [false, readBoolean, 'profile', 'mirrored', 'plain'],
  cabinPtt: [false, readBoolean, 'profile', 'mirrored', 'plain'],
  cabinHideVideo: [false, readBoolean, 'profile', 'mirrored', 'plain'],
  cabinPeople: [{}, ifRecord(normalizeCabinPeople), 'profile', 'mirrored', 'plain'],
  enterToSend: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  nickColor: ['', readText, 'profile', 'mirrored', 'plain'],
  omemoEnabled: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  omemoBlindTrust: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  omemoDeviceTrust: [{}, readTrustMap, 'profile', 'mirrored', 'plain'],
  xmppDomain: ['', readText, 'profile', 'mirrored', 'plain'],
  xmppWsUrl: [BuildConfig.webSocketUrl, readText, 'profile', 'mirrored', 'plain'],
  /** The user's own relay for calls. */
  turnHost: ['', readText, 'profile', 'mirrored', 'plain'],
  turnUser: ['', readText, 'profile', 'mirrored', 'plain'],
  turnPassword: ['', readText, 'profile', 'mirrored', 'sealed'],
  telegramBotToken: ['', ifText(usableBotToken), 'profile', 'mirrored', 'sealed'],
  radarEnabled: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  geoMapTiles: [false, readBoolean, 'client', 'mirrored', 'plain'],
  linkOpen: [true, readBoolean, 'profile', 'mirrored', 'plain'],
  linkDeny: [[], readTexts, 'profile', 'mirrored', 'plain'],
});

export type Settings = typeof SETTINGS extends SettingRules<infer Values> ? Values : never;
export type SettingKey = keyof Settings;

type SettingRules<Values> = { readonly [Key in keyof Values]: SettingRule<Values[Key], Key> };

function defineSettings<Values>(rules: SettingRules<Values>): SettingRules<Values> {
  return rules;
}

const SETTING_KEYS = Object.keys(SETTINGS) as SettingKey[];

/** The defaults of older versions. They were stored like choices, but nobody had made them. */
const OUTDATED_DEFAULTS: Partial<Settings> = {
  messageSoundId: 'msg-sonar',
  callSoundId: 'call-beacon',
  msgVolume: 60,
  ringVolume: 70,
};

export function defaultSettings(): Settings {
  return collect((key) => SETTINGS[key][0]) as Settings;
}

/** What a stored record says, setting by setting; a wrong value leaves its setting out. */
export function readSettings(
  stored: SettingsRecord,
  isWanted: (key: SettingKey) => boolean = () => true,
): Partial<Settings> {
  return collect((key) => {
    if (!isWanted(key) || !Object.hasOwn(stored, key)) return undefined;
    return SETTINGS[key][1](stored[key]);
  });
}

/** The settings as they are stored. */
export function writeSettings(
  settings: Settings,
  isWanted: (key: SettingKey) => boolean,
): SettingsRecord {
  return collect((key) => {
    const [initial, read] = SETTINGS[key];
    return isWanted(key) ? (read(settings[key]) ?? initial) : undefined;
  });
}

/** The stored record with today's defaults in place of those that nobody has chosen. */
export function renewDefaults(stored: SettingsRecord): SettingsRecord {
  const picked = readTexts(stored.volumesPicked) ?? [];
  if (stored.soundsPicked === true) picked.push('messageSoundId', 'callSoundId');
  const renewed = { ...stored };
  for (const [key, outdated] of Object.entries(OUTDATED_DEFAULTS)) {
    if (stored[key] === outdated && !picked.includes(key)) {
      renewed[key] = SETTINGS[key as SettingKey][0];
    }
  }
  return renewed;
}

export function sameSettings(a: Settings, b: Settings): boolean {
  return SETTING_KEYS.every((key) => Object.is(a[key], b[key]));
}

/** A record of the settings for which there is a value. */
function collect(choose: (key: SettingKey) => unknown): Partial<Settings> {
  const values = SETTING_KEYS.map((key) => [key, choose(key)] as const);
  return Object.fromEntries(values.filter(([, value]) => value !== undefined));
}
