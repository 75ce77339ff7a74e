import { whileLoggedIn } from '../../chats/account';
import { abortable } from '../../common/abortable';
import { formatFileSize } from '../../kit/file-size';
import { appLog } from '../../platform/log';
import { FetchFileError } from '../../platform/net/fetched-file';
import { beginProcess, finishProcess, noteProcessStep } from '../../platform/process-journal';
import { isAesgcmUrl, parseAesgcmUrl } from './aesgcm-link';
import { harmlessType, mimeFromUrl } from './blob-type';
import {
  acquireDownloadSlot,
  downloadSlotLimit,
  downloadsAhead,
  releaseDownloadSlot,
  type SlotOptions,
} from './download-slots';
import { followDownload } from './downloads';
import { fetchMedia, type NoteStep } from './fetch-media';
import { MAX_STORED_BYTES } from './file-size';
import { MediaKeyError } from './media-errors';
import { createOpener, createPlainOpener } from './open-sealed';
import { addOpenedMedia, type OpenedFile, openedMedia, releaseOpenedMedia } from './opened-media';

export interface OpenOptions extends SlotOptions {
  /** A larger file isn't fetched, and fails with a `LargeMediaError`. */
  maxBytes?: number;
}

/** Nobody has asked for so much yet. */
export class LargeMediaError extends Error {
  override readonly name = 'LargeMediaError';
}

/** A file on its way, however many want it. */
interface Opening {
  maxBytes: number;
  result: Promise<OpenedFile>;
  callers: number;
  /** Leaves the queue; null once the file is being fetched, which then goes on in any case. */
  leaveQueue: (() => void) | null;
}

const REMOTE = /^(?:https?|aesgcm):/i;

const openings = new Map<string, Opening>();
let accountEnd = new AbortController();

whileLoggedIn(() => revokeAllMediaUrls);

/**
 * A link under which the page can show the file, fetched and opened if need be. A local link is
 * answered unchanged. See `holdMedia` for how long it lasts.
 */
export async function decryptMediaToUrl(
  url: string,
  mime?: string,
  options?: OpenOptions,
): Promise<string> {
  return REMOTE.test(url.trim()) ? (await openMedia(url, mime, options)).src : url;
}

/** The file itself, to be saved or sent again. */
export async function openMediaFile(
  url: string,
  mime?: string,
  options?: OpenOptions,
): Promise<Blob> {
  if (REMOTE.test(url.trim())) return (await openMedia(url, mime, options)).file;
  return (await fetch(url, { signal: options?.signal })).blob();
}

/** Whether the file can be shown at once. */
export function hasDecryptedMedia(url: string | undefined): boolean {
  return !!url && (!REMOTE.test(url.trim()) || openedMedia(url) !== undefined);
}

export function revokeAllMediaUrls(): void {
  accountEnd.abort(cancelled());
  accountEnd = new AbortController();
  openings.clear();
  releaseOpenedMedia();
}

/** Names the journal's entry about a file. */
export function mediaJournalId(url: string): string {
  return `media:${url}`;
}

async function openMedia(
  link: string,
  mime: string | undefined,
  options: OpenOptions = {},
): Promise<OpenedFile> {
  const { signal, maxBytes = MAX_STORED_BYTES } = options;
  signal?.throwIfAborted();
  const known = openedMedia(link);
  if (known) return known;
  const running = openings.get(link);
  const opening =
    running && running.maxBytes >= maxBytes ? running : begin(link, mime, { ...options, maxBytes });
  const leave = () => {
    opening.callers -= 1;
    if (opening.callers === 0) opening.leaveQueue?.();
  };
  opening.callers += 1;
  signal?.addEventListener('abort', leave, { once: true });
  try {
    return await abortable(opening.result, signal);
  } finally {
    signal?.removeEventListener('abort', leave);
  }
}

function begin(
  link: string,
  mime: string | undefined,
  { priority, maxBytes }: OpenOptions & { maxBytes: number },
): Opening {
  const queue = new AbortController();
  const { signal } = accountEnd;
  const end = () => {
    if (openings.get(link) === opening) openings.delete(link);
  };
  const opening: Opening = {
    maxBytes,
    callers: 0,
    leaveQueue() {
      end();
      queue.abort(cancelled());
    },
    result: inTurn(link, { signal: AbortSignal.any([queue.signal, signal]), priority }, (note) => {
      opening.leaveQueue = null;
      return receive(link, mime, { signal, maxBytes }, note);
    }).finally(end),
  };
  openings.set(link, opening);
  return opening;
}

/** Waits for a slot, does the job, and keeps the journal. */
async function inTurn(
  link: string,
  options: SlotOptions,
  job: (note: NoteStep) => Promise<OpenedFile>,
): Promise<OpenedFile> {
  if (isAesgcmUrl(link) && !parseAesgcmUrl(link)) {
    throw new MediaKeyError('В ссылке нет ключа, файл открыть нельзя.');
  }
  const id = mediaJournalId(link);
  const note: NoteStep = (kind, text, detail) => noteProcessStep(id, kind, text, detail);
  beginProcess(id, `Расшифровка вложения: ${describe(link)}`);
  if (isAesgcmUrl(link)) {
    const detail = 'AES-256-GCM, ключ лежит в самой ссылке и на сервер не попадает';
    note('info', 'Ссылка разобрана, файл зашифрован', detail);
  }
  try {
    const ahead = downloadsAhead();
    const startedAt = performance.now();
    if (ahead !== null) {
      const limit = `одновременно качаем не больше ${downloadSlotLimit()} файлов`;
      note('info', 'Жду очереди', `${limit}, впереди ${ahead}`);
    }
    await acquireDownloadSlot(options);
    try {
      if (ahead !== null) {
        note('ok', 'Место в очереди получено', `ждали ${secondsSince(startedAt).toFixed(1)}с`);
      }
      const opened = await job(note);
      finishProcess(id, true);
      return opened;
    } finally {
      releaseDownloadSlot();
    }
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') {
      note('info', 'Отменено', 'компонент скрылся из вида');
    } else if (error instanceof LargeMediaError) {
      note('info', 'Файл большой, скачаю по нажатию');
    } else {
      note('error', 'Не получилось', error instanceof Error ? error.message : String(error));
    }
    finishProcess(id, false);
    throw error;
  }
}

async function receive(
  link: string,
  mime: string | undefined,
  { signal, maxBytes }: { signal: AbortSignal; maxBytes: number },
  note: NoteStep,
): Promise<OpenedFile> {
  const sealed = parseAesgcmUrl(link);
  const url = sealed?.httpsUrl ?? link.trim();
  note('info', 'Скачиваю файл с сервера', hostOf(url) || 'неизвестный сервер');
  const startedAt = performance.now();
  const { onProgress, end } = followDownload(link);
  const { opener, bytes, fetched } = await fetchMedia(
    url,
    async (fetchWith) => {
      const opener = sealed ? await createOpener(sealed) : createPlainOpener();
      let bytes = 0;
      const fetched = await fetchWith({
        signal,
        maxBytes,
        onProgress,
        onPiece(piece) {
          bytes += piece.length;
          return opener.take(piece);
        },
      }).catch((error: unknown) => {
        const isLarge = error instanceof FetchFileError && error.problem === 'too-large';
        if (isLarge && maxBytes < MAX_STORED_BYTES) return null;
        throw error;
      });
      return { opener, bytes, fetched };
    },
    note,
  ).finally(end);
  if (!fetched) throw new LargeMediaError();
  const downloadS = Math.max(0.001, secondsSince(startedAt));
  const speed = `${formatFileSize(bytes / downloadS, 0)}/с`;
  const road = fetched.via === 'bridge' ? 'мост приложения' : 'браузер';
  const detail = `за ${downloadS.toFixed(1)}с, ${speed}, путь: ${road}`;
  note('ok', `Скачано ${formatFileSize(bytes, 0)}`, detail);

  note('info', 'Расшифровываю');
  const downloadedAt = performance.now();
  const type = mime || mimeFromUrl(url) || (sealed ? undefined : fetched.contentType);
  const file = await opener.finish(harmlessType(type));
  signal.throwIfAborted();
  const opened = addOpenedMedia(link, file);
  const openingMs = Math.round(performance.now() - downloadedAt);
  note('ok', 'Расшифровано', `за ${openingMs}мс, тип ${file.type}`);
  const downloadMs = Math.round(downloadS * 1000);
  appLog.info('upload', 'aesgcm готово', { bytes, downloadMs, openingMs });
  return opened;
}

function describe(link: string): string {
  const url = link.trim().replace(/^aesgcm:/i, 'https:');
  if (!URL.canParse(url)) return 'вложение';
  const { pathname, host } = new URL(url);
  return `${pathname.split('/').findLast(Boolean) ?? 'файл'} с ${host}`;
}

function hostOf(url: string): string {
  return URL.canParse(url) ? new URL(url).host : '';
}

function secondsSince(startedAt: number): number {
  return (performance.now() - startedAt) / 1000;
}

function cancelled(): DOMException {
  return new DOMException('Загрузка отменена', 'AbortError');
}
