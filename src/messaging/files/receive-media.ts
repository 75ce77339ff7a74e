import type { BareJid } from '../../common/jid';
import { formatFileSize } from '../../kit/file-size';
import { harmlessType, mimeFromUrl } from '../../platform/blob-type';
import { giveBack } from '../../platform/give-back';
import { appLog } from '../../platform/log';
import { FetchFileError } from '../../platform/net/fetched-file';
import { parseAesgcmUrl } from './aesgcm-link';
import { followDownload } from './downloads';
import { fetchMedia, type NoteStep } from './fetch-media';
import { MAX_STORED_BYTES } from './file-size';
import { type KeptFile, openKeptFile } from './kept-files';
import { MediaFetchError, MediaKeyError } from './media-errors';
import { createOpener, createPlainOpener, type Opener } from './open-sealed';

/** What the server says to whoever has all of a file and asks for the rest. */
const NOTHING_FOLLOWS = 416;

/** A file, and how much somebody wants to see it. */
export interface MediaWish {
  link: string;
  mime?: string;
  /** The chat with its message: the sealed file stays on this device as long as that. */
  chat?: BareJid;
  /** A larger file fails with an `UnaskedMediaError`. */
  maxBytes: number;
  /** Whether its server may be asked for it; fails likewise. */
  mayFetch: boolean;
}

/** Nobody has asked for so much yet. */
export class UnaskedMediaError extends Error {
  override readonly name = 'UnaskedMediaError';
  constructor(
    /** Nothing has to be fetched. */
    readonly isHere: boolean,
  ) {
    super('nobody has asked for this file');
  }
}

/**
 * The file as it was sent or opened here before. Null unless all of it is still there, and its server
 * may be asked.
 */
export async function openFromHere(
  wish: MediaWish,
  signal: AbortSignal,
  note: NoteStep,
): Promise<Blob | null> {
  const kept = await keptFileOf(wish);
  const size = await kept?.size();
  if (!kept || typeof size !== 'number') {
    if (!wish.mayFetch) throw new UnaskedMediaError(false);
    return null;
  }
  if (size > wish.maxBytes) throw new UnaskedMediaError(true);
  const opener = await openerOf(wish);
  const bytes = await openKept(kept, opener, wish, signal);
  note('ok', 'Файл лежит на этом устройстве', formatFileSize(bytes, 0));
  try {
    return await opener.finish(typeOf(wish));
  } catch (error) {
    if (!(error instanceof MediaKeyError)) throw error;
    note('warn', 'Он повреждён');
    return openFromHere(await withoutDamage(wish, kept), signal, note);
  }
}

/** Fetches the file, and goes on where an earlier try was broken off. */
export async function downloadMedia(
  wish: MediaWish,
  signal: AbortSignal,
  note: NoteStep,
): Promise<Blob> {
  const kept = await keptFileOf(wish);
  const opener = await openerOf(wish);
  const start = kept ? await openKept(kept, opener, wish, signal) : 0;
  try {
    const file = await fetchRest({ wish, kept, opener, start }, signal, note);
    void kept?.end(true);
    return file;
  } catch (error) {
    const isSpoilt =
      error instanceof MediaKeyError ||
      (error instanceof MediaFetchError && error.facts.status === NOTHING_FOLLOWS);
    if (!isSpoilt) {
      void kept?.end(false);
      throw error;
    }
    const fresh = await withoutDamage(wish, kept);
    // What was here belongs to no file that the server has.
    if (start > 0) return downloadMedia(fresh, signal, note);
    throw error;
  }
}

interface Download {
  wish: MediaWish;
  kept: KeptFile | null;
  opener: Opener;
  /** So many bytes were here before. */
  start: number;
}

async function fetchRest(
  { wish, kept, opener, start }: Download,
  signal: AbortSignal,
  note: NoteStep,
): Promise<Blob> {
  const { link, maxBytes } = wish;
  const url = addressOf(link);
  note(
    'info',
    'Скачиваю файл с сервера',
    URL.canParse(url) ? new URL(url).host : 'неизвестный сервер',
  );
  if (start > 0) note('info', 'Продолжаю с прерванного места', formatFileSize(start, 0));
  const startedAt = performance.now();
  const { onProgress, end } = followDownload(link);
  let received = start;
  const fetched = await fetchMedia(
    url,
    (fetchWith) =>
      fetchWith({
        signal,
        maxBytes,
        onProgress,
        start: received,
        async onPiece(piece) {
          received += piece.length;
          await Promise.all([opener.take(piece), kept?.take(piece)]);
          giveBack(piece);
        },
      }).catch((error: unknown) => {
        const isLarge = error instanceof FetchFileError && error.problem === 'too-large';
        throw isLarge && maxBytes < MAX_STORED_BYTES ? new UnaskedMediaError(false) : error;
      }),
    note,
  ).finally(end);
  const bytes = received - start;
  const downloadS = Math.max(0.001, (performance.now() - startedAt) / 1000);
  const speed = `${formatFileSize(bytes / downloadS, 0)}/с`;
  const road = fetched.via === 'bridge' ? 'мост приложения' : 'браузер';
  const detail = `за ${downloadS.toFixed(1)}с, ${speed}, путь: ${road}`;
  note('ok', `Скачано ${formatFileSize(bytes, 0)}`, detail);

  note('info', 'Расшифровываю');
  const downloadedAt = performance.now();
  const file = await opener.finish(typeOf(wish, fetched.contentType));
  const openingMs = Math.round(performance.now() - downloadedAt);
  note('ok', 'Расшифровано', `за ${openingMs}мс, тип ${file.type}`);
  const downloadMs = Math.round(downloadS * 1000);
  appLog.info('upload', 'aesgcm готово', { bytes, downloadMs, openingMs });
  return file;
}

/** Removes what is damaged. Where that fails, whoever looks once more must not find it again. */
async function withoutDamage(wish: MediaWish, kept: KeptFile | null): Promise<MediaWish> {
  return (await kept?.remove()) ? wish : { ...wish, chat: undefined };
}

/** Only what is sealed is kept: a copy of this disk must tell no more than the server's own. */
async function keptFileOf({ link, chat }: MediaWish): Promise<KeptFile | null> {
  return chat && parseAesgcmUrl(link) ? openKeptFile(chat, link) : null;
}

/** Puts what is here through the opener; gives its length. */
async function openKept(
  kept: KeptFile,
  opener: Opener,
  { maxBytes }: MediaWish,
  signal: AbortSignal,
): Promise<number> {
  let bytes = 0;
  for await (const piece of kept.read()) {
    signal.throwIfAborted();
    bytes += piece.length;
    if (bytes > maxBytes) throw new UnaskedMediaError(false);
    await opener.take(piece);
    giveBack(piece);
  }
  return bytes;
}

async function openerOf({ link }: MediaWish): Promise<Opener> {
  const sealed = parseAesgcmUrl(link);
  return sealed ? createOpener(sealed) : createPlainOpener();
}

function typeOf({ link, mime }: MediaWish, contentType?: string): string {
  const type = mime || mimeFromUrl(addressOf(link)) || (parseAesgcmUrl(link) ? '' : contentType);
  return harmlessType(type);
}

function addressOf(link: string): string {
  return parseAesgcmUrl(link)?.httpsUrl ?? link.trim();
}
