import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** Beside the host program in an installed build, in "build" next to its folder before that. */
const FOLDERS = [import.meta.dirname, join(import.meta.dirname, '..', 'build')];

/** The application's icon file, if there is one. */
export function findAppIcon(): string | undefined {
  return firstExisting([
    ...FOLDERS.flatMap((folder) => [join(folder, 'icon.ico'), join(folder, 'icon.png')]),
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
