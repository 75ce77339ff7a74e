import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { app } from 'electron';

export const PREVIEW_FLAG = '--orvanta-preview';

export interface Identity {
  applicationName: string;
  windowTitle: string;
  /** Windows groups task bar entries and notifications by it. */
  userModelId: string;
  /** In the user's documents. */
  profileFolderName: string;
}

export const MAIN_IDENTITY: Identity = {
  applicationName: 'RuredazIdar',
  windowTitle: 'Orvanta',
  userModelId: 'ru.orvanta.messenger',
  profileFolderName: 'RuredazIdar',
};

export const PREVIEW_IDENTITY: Identity = {
  applicationName: 'Orvanta Preview',
  windowTitle: 'Orvanta Preview',
  userModelId: 'ru.orvanta.messenger.preview',
  profileFolderName: 'OrvantaPreview',
};

/** Names the process. Windows wants it once before and once after the platform is ready. */
export function applyIdentity({ userModelId, applicationName }: Identity): void {
  try {
    if (process.platform === 'win32') app.setAppUserModelId(userModelId);
    app.setName(applicationName);
  } catch {
    // The names are only for show.
  }
}

/**
 * The folders of this identity: the profile among the user's documents, everything else with the
 * application's data. ORVANTA_HOME puts both below another folder, for a separate copy.
 */
export function chooseFolders({ applicationName, profileFolderName }: Identity) {
  const home = process.env.ORVANTA_HOME && resolve(process.env.ORVANTA_HOME);
  const data = join(home || app.getPath('appData'), applicationName);
  mkdirSync(data, { recursive: true, mode: 0o700 });
  app.setPath('userData', data);
  const documents = home ? join(home, 'Documents') : app.getPath('documents');
  return { data, profile: join(documents, profileFolderName) };
}
