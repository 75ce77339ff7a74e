import { createIndexedTable } from '../platform/indexed-table';
import { randomBase36 } from './stanza';

const KEY_PREFIX = 'picture:';

const pictures = createIndexedTable<string>('orvanta.wallpapers.v1');

/** Keeps a picture (a data URL) outside the preferences, which are written after every message. */
export async function saveWallpaper(picture: string): Promise<string> {
  const key = KEY_PREFIX + randomBase36(16);
  await pictures.put(key, picture);
  return key;
}

/** What a chat's `wallpaper` shows: the stored picture, else the value itself. */
export async function loadWallpaper(value: string): Promise<string | undefined> {
  return value.startsWith(KEY_PREFIX) ? pictures.get(value) : value;
}

export async function forgetWallpaper(value: string | null | undefined): Promise<void> {
  if (value?.startsWith(KEY_PREFIX)) await pictures.delete(value);
}
