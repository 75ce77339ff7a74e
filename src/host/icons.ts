import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** Beside the host program in an installed build, in "build" next to its folder before that. */
const FOLDERS = [import.meta.dirname, join(import.meta.dirname, '..', 'build')];

/** Only Windows reads the file that holds every size. */
const APP_ICONS = process.platform === 'win32' ? ['icon.ico', 'icon.png'] : ['icon.png'];

/** The application's icon file, if there is one. */
export function findAppIcon(): string | undefined {
  return firstExisting([
    ...FOLDERS.flatMap((folder) => APP_ICONS.map((name) => join(folder, name))),
    ...inResources('icon.ico'),
  ]);
}

export function findTrayIcon(): string | undefined {
  const own = FOLDERS.map((folder) => join(folder, 'tray.png'));
  return firstExisting([...own, ...inResources('tray.png')]) ?? findAppIcon();
}

function inResources(name: string): string[] {
  const folder = process.resourcesPath as string | undefined;
  return folder ? [join(folder, name)] : [];
}

function firstExisting(files: string[]): string | undefined {
  return files.find((file) => existsSync(file));
}
