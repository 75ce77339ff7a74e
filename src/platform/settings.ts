import { create } from 'zustand';
import { getBridge, getHostBridge } from '../bridge/bridge';
import type { SettingsRecord } from '../common/bridge';
import { createDelayedWrite } from './delayed-write';
import { readProfileSettings, saveSettingsToDisk } from './profile';
import { setRadarEnabled } from './radar';
import { recordsCopied } from './record-copies';
import { usableBotToken } from './setting-values';
import {
  decideAutostart,
  followStoredSettings,
  isAutostartDecided,
  readStoredSettings,
  readUnmirrored,
  storeSettings,
} from './settings-storage';
import {
  defaultSettings,
  readSettings,
  renewDefaults,
  SETTINGS,
  type SettingKey,
  type Settings,
  sameSettings,
  writeSettings,
} from './settings-table';
import { createUnheardChanges } from './unheard-changes';

/** @public */
export { normalizeCabinPeople, normalizeNoiseSuppression } from './setting-values';
export type { Settings } from './settings-table';

const MIRROR_DELAY_MS = 300;

export interface SettingsStore extends Settings {
  /** Whether the settings dialog is open, and on which section; not stored. */
  open: boolean;
  section: string;
  /** The one way in which settings are changed. */
  patch(changes: Partial<Settings>): void;
  setOpen(open: boolean): void;
  setSection(section: string): void;
  resetMediaToSystemDefault(): void;
  /** Takes the profile's settings, unless this client has a change that the profile lacks. */
  applyFromDisk(stored: SettingsRecord): void;
}

export function createSettingsStore() {
  /** Changes that the profile may not have yet: there the client's value is the right one. */
  const unmirrored = new Set(readUnmirrored().filter((key) => key in SETTINGS && !isSecret(key)));
  let isProfileTaken = false;
  let mirroring = Promise.resolve();
  /** What is on its way to the profile. */
  let underWay: Settings | null = null;
  const unheard = createUnheardChanges();
  const mirror = createDelayedWrite(() => {
    mirroring = sendMirror();
  }, MIRROR_DELAY_MS);

  const store = create<SettingsStore>()((set, get) => ({
    ...defaultSettings(),
    ...readSettings(readStoredSettings() ?? {}),
    open: false,
    section: 'general',

    patch(changes) {
      const changed = withPickedVolumes(get(), changes);
      const keys = Object.keys(changed) as SettingKey[];
      for (const key of keys) unmirrored.add(key);
      if ('openAtLogin' in changes || 'startMinimized' in changes) decideAutostart();
      const before = allOf(get());
      set(changed);
      unheard.note(before, allOf(get()));
      // What client storage must not hold is safe only with the host.
      if (keys.some(isSecret)) mirror.now();
      else mirror.afterLast();
      if (typeof changes.openAtLogin === 'boolean') registerOpenAtLogin(changes.openAtLogin);
      if (typeof changes.radarEnabled === 'boolean') void setRadarEnabled(changes.radarEnabled);
    },

    setOpen: (open) => set({ open }),
    setSection: (section) => set({ section }),

    resetMediaToSystemDefault() {
      get().patch({ audioInputId: 'default', audioOutputId: 'default', videoInputId: 'default' });
    },

    applyFromDisk(stored) {
      takeProfile(stored);
      if (unmirrored.size > 0) mirror.now();
      // The host has started with what the profile said.
      if (unmirrored.has('radarEnabled')) void setRadarEnabled(get().radarEnabled);
    },
  }));

  function takeProfile(stored: SettingsRecord): void {
    isProfileTaken = true;
    if (Object.keys(stored).length === 0) return;
    const taken = readSettings(
      renewDefaults(stored),
      (key) => SETTINGS[key][2] === 'profile' && !unmirrored.has(key),
    );
    // The first start turns the start at login on, unless the user has had a say in it.
    if (!isAutostartDecided() && decideAutostart()) {
      Object.assign(taken, { openAtLogin: true, startMinimized: true });
      registerOpenAtLogin(true);
    }
    store.setState(taken);
  }

  function persist(): void {
    const state = writeSettings(store.getState(), (key) => !isSecret(key));
    storeSettings(state, [...unmirrored]);
  }

  async function sendMirror(): Promise<void> {
    underWay = store.getState();
    // All settings are sent, so those that only the profile has must be here first.
    if (!isProfileTaken) {
      const profile = await readProfileSettings();
      if (!profile) {
        underWay = null;
        return;
      }
      if (!isProfileTaken) takeProfile(profile);
    }
    const sent = store.getState();
    underWay = sent;
    const isSaved = await saveSettingsToDisk(
      writeSettings(sent, (key) => SETTINGS[key][3] === 'mirrored'),
    );
    if (underWay === sent) underWay = null;
    if (!isSaved) return;
    const now = store.getState();
    for (const key of unmirrored) if (Object.is(now[key], sent[key])) unmirrored.delete(key);
    persist();
  }

  let isStored = false;
  store.subscribe((state, before) => {
    if (!isStored && !sameSettings(state, before)) persist();
  });
  followStoredSettings(() => {
    const { radarEnabled } = store.getState();
    const stored = readStoredSettings() ?? {};
    const merged = unheard.addTo(stored);
    isStored = true;
    store.setState(readSettings(merged ?? stored));
    isStored = false;
    if (merged) persist();
    // Each tab measures for itself.
    const now = store.getState().radarEnabled;
    if (now !== radarEnabled) void setRadarEnabled(now);
  });
  if (unmirrored.size > 0) mirror.afterLast();

  return Object.assign(store, {
    /** Writes at once what waits for the profile, and ends when it is there. */
    async flush(): Promise<void> {
      if (unmirrored.size > 0 && underWay !== store.getState()) mirror.now();
      await mirroring;
      await recordsCopied();
    },
  });
}

/** The user's settings, process-wide. */
export const useSettings = createSettingsStore();

/** Shows the settings dialog on one of its sections. */
export function openSettings(section: string): void {
  useSettings.setState({ open: true, section });
}

/**
 * The bot that sticker packs are imported with: the override, else the user's own; "" for none.
 *
 * @public
 */
export function resolveTelegramBotToken(override = ''): string {
  return usableBotToken(override.trim() || useSettings.getState().telegramBotToken);
}

function allOf(settings: Settings): SettingsRecord {
  return writeSettings(settings, () => true);
}

/** The host seals secrets; where there is none, client storage is their only place. */
function isSecret(key: SettingKey): boolean {
  return SETTINGS[key]?.[4] === 'sealed' && getHostBridge()?.profileSaveSettings !== undefined;
}

/** Notes which volumes the user has set himself. */
function withPickedVolumes({ volumesPicked }: Settings, changes: Partial<Settings>) {
  const picked = ['msgVolume', 'ringVolume'].filter(
    (key) => key in changes && !volumesPicked.includes(key),
  );
  return picked.length > 0 ? { ...changes, volumesPicked: [...volumesPicked, ...picked] } : changes;
}

function registerOpenAtLogin(on: boolean): void {
  // The settings screen shows the wish; the host logs why the system refused it.
  getBridge()
    .setOpenAtLogin?.(on)
    .catch(() => undefined);
}
