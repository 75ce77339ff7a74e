import { create } from 'zustand';
import { randomBase36 } from '../../chats/stanza';
import { isRecord } from '../../common/record';
import { Failure } from '../../platform/failure';
import { createIndexedTable } from '../../platform/indexed-table';
import { appLog } from '../../platform/log';
import { followRecord, readStoredJson, storedText } from '../../platform/stored-text';
import { prepareSticker } from './prepare-sticker';

/** Stands for the favourites where a pack can be chosen. */
export const FAVORITES_PACK_ID = 'fav';

const STORAGE_KEY = 'ruredazidar-stickers-meta';
const LONGEST_TITLE = 64;
const LONGEST_NAME = 128;
const MOST_STICKERS = 500;

export interface StickerItem {
  id: string;
  /** Where its picture lies among the stored ones. */
  blobKey: string;
  mime: string;
  name?: string;
}

export interface StickerPack {
  id: string;
  title: string;
  /** The name that the pack has in Telegram; one pack of each name is kept. */
  tgShortName?: string;
  source: 'telegram' | 'files';
  createdAt: number;
  stickers: readonly StickerItem[];
  coverId: string;
}

interface KeptStickers {
  version: 1;
  packs: readonly StickerPack[];
  /** A pack's id, or that of the favourites. */
  activePackId: string | null;
  /** Sticker ids, the newest first. */
  favorites: readonly string[];
}

interface StickersStore extends KeptStickers {
  /** Object URLs of the pictures that were shown, by their keys; they end with the page. */
  urlCache: Readonly<Record<string, string>>;
  setActivePack(id: string): void;
  toggleFavorite(stickerId: string): void;
  importBlobsAsPack(
    title: string,
    items: readonly StickerSource[],
    options?: ImportOptions,
  ): Promise<StickerPack>;
  removePack(id: string): Promise<void>;
  /** Makes the pictures with these keys ready to be shown, as far as they are there. */
  loadPreviews(blobKeys: readonly string[]): Promise<void>;
}

export interface StickerSource {
  blob: Blob;
  mime?: string;
  name?: string;
}

interface ImportOptions {
  tgShortName?: string;
  /** How many stickers the pack has, when more might have come than did. */
  total?: number;
}

const pictures = createIndexedTable<Blob>('ruredazidar-stickers', 'blobs');

/** This device's sticker packs: the lists here, the pictures in a database. */
export const useStickers = create<StickersStore>()((set, get) => {
  /** false when the storage refuses, and the next start will know nothing of it. */
  function change(changes: Partial<KeptStickers>): boolean {
    set(changes);
    const { version, packs, activePackId, favorites } = get();
    const state: KeptStickers = { version, packs, activePackId, favorites };
    return storedText.write(STORAGE_KEY, JSON.stringify({ state }));
  }

  function without(pack: StickerPack): Pick<KeptStickers, 'packs' | 'favorites'> {
    const gone = new Set(pack.stickers.map(({ id }) => id));
    return {
      packs: get().packs.filter(({ id }) => id !== pack.id),
      favorites: get().favorites.filter((id) => !gone.has(id)),
    };
  }

  async function dropPictures(stickers: readonly StickerItem[]): Promise<void> {
    const urlCache = { ...get().urlCache };
    for (const { blobKey } of stickers) {
      if (urlCache[blobKey]) URL.revokeObjectURL(urlCache[blobKey]);
      delete urlCache[blobKey];
    }
    set({ urlCache });
    // What can't be deleted takes some space, and nothing else.
    await Promise.allSettled(stickers.map(({ blobKey }) => pictures.delete(blobKey)));
  }

  return {
    ...readKept(),
    urlCache: {},

    setActivePack: (id) => void change({ activePackId: id }),

    toggleFavorite(stickerId) {
      const { favorites } = get();
      const others = favorites.filter((id) => id !== stickerId);
      change({ favorites: others.length < favorites.length ? others : [stickerId, ...others] });
    },

    async importBlobsAsPack(title, items, { tgShortName, total = 0 } = {}) {
      const blobs = new Map<string, Blob>();
      const stickers: StickerItem[] = [];
      for (const { blob: file, mime, name } of items.slice(0, MOST_STICKERS)) {
        const prepared = await prepareSticker(file, mime);
        if (!prepared) continue;
        const id = newStickerId('s');
        const { blob, ext } = prepared;
        const blobKey = `blob:${id}`;
        blobs.set(blobKey, blob);
        stickers.push({ id, blobKey, mime: blob.type, name: name && withEnding(name, ext) });
      }
      const [cover] = stickers;
      if (!cover) {
        throw new Failure('explained', 'Нет подходящих файлов (webp/png/gif/jpg/webm)');
      }
      const findOld = () => get().packs.find((pack) => isSameName(pack.tgShortName, tgShortName));
      if (findOld() && stickers.length < total) {
        throw new Failure('stickers_missing', `${stickers.length} из ${total}`);
      }
      const pack: StickerPack = {
        id: newStickerId('pack'),
        title: cleanTitle(title) || 'Стикеры',
        tgShortName,
        source: tgShortName ? 'telegram' : 'files',
        createdAt: Date.now(),
        stickers,
        coverId: cover.id,
      };
      try {
        await pictures.putAll(blobs);
      } catch (error) {
        appLog.error('media', 'stickers not kept', error);
        throw new Failure('stickers_not_kept');
      }
      const before = get();
      const old = findOld();
      const { packs, favorites } = old ? without(old) : before;
      if (!change({ packs: [...packs, pack], favorites, activePackId: pack.id })) {
        set(before);
        await dropPictures(stickers);
        throw new Failure('stickers_not_kept');
      }
      if (old) await dropPictures(old.stickers);
      return pack;
    },

    async removePack(id) {
      const pack = get().packs.find((other) => other.id === id);
      if (!pack) return;
      const rest = without(pack);
      const { activePackId } = get();
      const next = activePackId === id ? (rest.packs[0]?.id ?? null) : activePackId;
      change({ ...rest, activePackId: next });
      await dropPictures(pack.stickers);
    },

    async loadPreviews(blobKeys) {
      const missing = blobKeys.filter((key) => !get().urlCache[key]);
      if (missing.length === 0) return;
      const blobs = await Promise.all(missing.map(getStickerBlob));
      const urlCache = { ...get().urlCache };
      for (const [at, key] of missing.entries()) {
        const blob = blobs[at];
        if (blob) urlCache[key] ??= URL.createObjectURL(blob);
      }
      set({ urlCache });
    },
  };
});

followRecord(STORAGE_KEY, () => useStickers.setState(readKept()));

/** A sticker's picture, or null when the browser has lost it. */
export async function getStickerBlob(blobKey: string): Promise<Blob | null> {
  const blob = await pictures.get(blobKey).catch(() => undefined);
  return blob ?? null;
}

function readKept(): KeptStickers {
  const stored = readStoredJson(storedText, STORAGE_KEY);
  const state = isRecord(stored) && isRecord(stored.state) ? stored.state : {};
  const { packs, favorites, activePackId } = state;
  return {
    version: 1,
    packs: Array.isArray(packs) ? packs.filter(isPack) : [],
    favorites: Array.isArray(favorites) ? favorites : [],
    activePackId: typeof activePackId === 'string' ? activePackId : null,
  };
}

function isPack(stored: unknown): stored is StickerPack {
  if (!isRecord(stored) || !Array.isArray(stored.stickers)) return false;
  return hasTexts(stored, 'id', 'title') && stored.stickers.every(isSticker);
}

function isSticker(stored: unknown): boolean {
  return isRecord(stored) && hasTexts(stored, 'id', 'blobKey', 'mime');
}

function hasTexts(record: Record<string, unknown>, ...keys: string[]): boolean {
  return keys.every((key) => typeof record[key] === 'string');
}

function newStickerId(prefix: string): string {
  return prefix + Date.now().toString(36) + randomBase36(6);
}

function isSameName(one?: string, other?: string): boolean {
  return one !== undefined && one.toLowerCase() === other?.toLowerCase();
}

/** Others have written it. */
function cleanTitle(title: string): string {
  return [...title.replace(/\s+/g, ' ').trim()].slice(0, LONGEST_TITLE).join('');
}

function withEnding(name: string, ext: string): string {
  return `${name.replace(/\.[a-z\d]+$/i, '').slice(-LONGEST_NAME)}.${ext}`;
}
