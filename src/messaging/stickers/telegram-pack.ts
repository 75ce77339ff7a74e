import { isRecord } from '../../common/record';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import type { StickerSource } from './sticker-packs';
import { type TelegramBot, telegramCall, telegramEndpoints, telegramGetFile } from './telegram';

/** The largest packs that Telegram has. */
const MOST_STICKERS = 200;
/** After so many failures one after another the line is taken for broken. */
const MOST_FAILURES = 3;

const PACK_LINK = /(?:t\.me|telegram\.me)\/addstickers\/(\w+)/i;
const SHORT_NAME = /^\w{2,64}$/;

interface TelegramStickerPack {
  shortName: string;
  title: string;
  stickers: StickerSource[];
  /** How many there are, with those that could not be fetched. */
  total: number;
}

interface FetchPackOptions {
  token: string;
  onProgress?: (done: number, total: number) => void;
  endpoints?: readonly string[];
}

/** The short name that a link or a text stands for, or null. */
export function parseStickerPackName(text: string): string | null {
  const name = text.trim();
  return PACK_LINK.exec(name)?.[1] ?? (SHORT_NAME.test(name) ? name : null);
}

/** Fetches a pack of Telegram's, one sticker after another. What can't be had is left out. */
export async function fetchTelegramStickerPack(
  linkOrName: string,
  { token, onProgress, endpoints = telegramEndpoints() }: FetchPackOptions,
): Promise<TelegramStickerPack> {
  const name = parseStickerPackName(linkOrName);
  if (!name) throw new Failure('sticker_pack_unnamed');
  if (!token) throw new Failure('telegram_without_token');
  const bot: TelegramBot = { token, endpoints };
  const set = await telegramCall(bot, 'getStickerSet', { name });
  const listed = isRecord(set) && Array.isArray(set.stickers) ? set.stickers : [];
  const fileIds = listed.slice(0, MOST_STICKERS).map(pickStickerFile).filter(Boolean);
  if (listed.length === 0) throw new Failure('telegram_refused', 'Пак пустой или недоступен');

  const total = fileIds.length;
  const stickers: StickerSource[] = [];
  let failures = 0;
  for (const [at, fileId] of fileIds.entries()) {
    onProgress?.(at, total);
    try {
      const blob = await telegramGetFile(bot, fileId);
      stickers.push({ blob, name: `sticker-${name}_${at + 1}` });
      failures = 0;
    } catch (error) {
      appLog.warn('upload', 'tg sticker skip', error);
      if (++failures === MOST_FAILURES) break;
    }
  }
  if (stickers.length === 0) throw new Failure('sticker_pack_unfetched');
  const title = isRecord(set) && typeof set.title === 'string' ? set.title : name;
  return { shortName: name, title, stickers, total };
}

/** Of an animated sticker only its still preview can be shown; "" for one without. */
function pickStickerFile(sticker: unknown): string {
  if (!isRecord(sticker)) return '';
  const file = sticker.is_animated ? (sticker.thumbnail ?? sticker.thumb) : sticker;
  return isRecord(file) && typeof file.file_id === 'string' ? file.file_id : '';
}
