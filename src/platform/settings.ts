import { create } from 'zustand';
import { getBridge, getHostBridge } from '../bridge/bridge';
import type { SettingsRecord } from '../common/bridge';
import { createDelayedWrite } from './delayed-write';
import { saveSettingsToDisk } from './profile';
import { usableBotToken } from './setting-values';
import { createSettingsStorage, settingsStorage } from './settings-storage';
import {
  defaultSettings,
  isOutdatedDefault,
  readSettings,
  SETTINGS,
  type SettingKey,
  type Settings,
  sameSettings,
  writeSettings,
} from './settings-table';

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

let switchRadar: (on: boolean) => void = () => undefined;

/** The radar follows `radarEnabled`, but stands above the settings. */
export function provideRadarSwitch(setRadarEnabled: (on: boolean) => void): void {
  switchRadar = setRadarEnabled;
}

export function createSettingsStore(storage = createSettingsStorage()) {
  /** The profile has every change. */
  let isMirrored = true;
  let mirroring = Promise.resolve();
  /** What is on its way to the profile. */
  let underWay: Settings | null = null;
  const mirror = createDelayedWrite(() => {
    mirroring = sendMirror();
  }, MIRROR_DELAY_MS);

  const store = create<SettingsStore>()((set, get) => ({
    ...defaultSettings(),
    ...readSettings(storage.state),
    open: false,
    section: 'general',

    patch(changes) {
      isMirrored = false;
      if ('openAtLogin' in changes || 'startMinimized' in changes) storage.decideAutostart();
      set({ ...changes, volumesPicked: volumesPicked(get(), changes) });
      // What client storage must not hold is safe only with the host.
      if (Object.keys(changes).some((key) => isSecret(key as SettingKey))) mirror.now();
      else mirror.afterLast();
      if (typeof changes.openAtLogin === 'boolean') registerOpenAtLogin(changes.openAtLogin);
      if (typeof changes.radarEnabled === 'boolean') switchRadar(changes.radarEnabled);
    },

    setOpen: (open) => set({ open }),
    setSection: (section) => set({ section }),

    resetMediaToSystemDefault() {
      get().patch({ audioInputId: 'default', audioOutputId: 'default', videoInputId: 'default' });
    },

    applyFromDisk(stored) {
      const taken = readSettings(stored, (key) => {
        if (!isMirrored) return isSecret(key);
        return SETTINGS[key][2] === 'profile' && !isOutdatedDefault(stored, key);
      });
      // The first start turns the start at login on, unless the user has had a say in it.
      if (!storage.isAutostartDecided() && storage.decideAutostart()) {
        Object.assign(taken, { openAtLogin: true, startMinimized: true });
        registerOpenAtLogin(true);
      }
      set(taken);
      if (!isMirrored) mirror.now();
    },
  }));

  function persist(): void {
    storage.write(
      writeSettings(store.getState(), (key) => !isSecret(key)),
      isMirrored,
    );
  }

  async function sendMirror(): Promise<void> {
    const sent = store.getState();
    underWay = sent;
    const isSaved = await saveSettingsToDisk(
      writeSettings(sent, (key) => SETTINGS[key][3] === 'mirrored'),
    );
    if (underWay === sent) underWay = null;
    if (!isSaved || !sameSettings(sent, store.getState())) return;
    isMirrored = true;
    persist();
  }

  /** After a crash the last changes may have reached only the second copy. */
  async function recover(): Promise<void> {
    const atStart = store.getState();
    const kept = await storage.recovered;
    if (!kept.isMirrored) isMirrored = false;
    const now = store.getState();
    store.setState(readSettings(kept.state, (key) => Object.is(now[key], atStart[key])));
  }

  store.subscribe((state, before) => {
    if (!sameSettings(state, before)) persist();
  });
  void recover();

  return Object.assign(store, {
    /** Writes at once what waits for the profile, and ends when it is there. */
    async flush(): Promise<void> {
      if (!isMirrored && underWay !== store.getState()) mirror.now();
      await mirroring;
      await storage.settled();
    },
  });
}

/** The user's settings, process-wide. */
export const useSettings = createSettingsStore(settingsStorage);

/** The bot that sticker packs are imported with: the override, else the user's own; "" for none. */
export function resolveTelegramBotToken(override = ''): string {
  return usableBotToken(override.trim() || useSettings.getState().telegramBotToken);
}

/** The host seals secrets; where there is none, client storage is their only place. */
function isSecret(key: SettingKey): boolean {
  return SETTINGS[key]?.[4] === 'sealed' && getHostBridge()?.profileSaveSettings !== undefined;
}

function volumesPicked({ volumesPicked: before }: Settings, changes: Partial<Settings>): string[] {
  const picked = ['msgVolume', 'ringVolume'].filter(
    (key) => key in changes && !before.includes(key),
  );
  return picked.length > 0 ? [...before, ...picked] : before;
}

function registerOpenAtLogin(on: boolean): void {
  // The settings screen shows the wish; the host logs why the system refused it.
  getBridge()
    .setOpenAtLogin?.(on)
    .catch(() => undefined);
}
