import { whileLoggedIn } from '../../chats/account';
import { abortable } from '../../common/abortable';
import { withoutAddresses } from '../../platform/blob-type';
import { beginProcess, finishProcess, noteProcessStep } from '../../platform/process-journal';
import { isAesgcmUrl, parseAesgcmUrl } from './aesgcm-link';
import {
  acquireDownloadSlot,
  downloadSlotLimit,
  downloadsAhead,
  releaseDownloadSlot,
  type SlotOptions,
} from './download-slots';
import type { NoteStep } from './fetch-media';
import { MAX_STORED_BYTES } from './file-size';
import { MediaKeyError } from './media-errors';
import { addOpenedMedia, type OpenedFile, openedMedia, releaseOpenedMedia } from './opened-media';
import { downloadMedia, type MediaWish, openFromHere, UnaskedMediaError } from './receive-media';

/** Without limits everything that can be had is opened. */
export type OpenOptions = SlotOptions & Partial<Omit<MediaWish, 'link' | 'mime'>>;

/** A file on its way, however many want it. */
interface Opening {
  wish: MediaWish;
  result: Promise<OpenedFile>;
  callers: number;
  /** Ends it; null once the rest is worth having, whoever has gone. */
  giveUp: (() => void) | null;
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
  const { signal, priority, chat, maxBytes = MAX_STORED_BYTES, mayFetch = true } = options;
  signal?.throwIfAborted();
  const known = openedMedia(link);
  if (known) return known;
  const wish = { link, mime, chat, maxBytes, mayFetch };
  const running = openings.get(link);
  const opening = running && isCovered(wish, running.wish) ? running : begin(wish, priority);
  const leave = () => {
    opening.callers -= 1;
    if (opening.callers === 0) opening.giveUp?.();
  };
  opening.callers += 1;
  signal?.addEventListener('abort', leave, { once: true });
  try {
    return await abortable(opening.result, signal);
  } finally {
    signal?.removeEventListener('abort', leave);
  }
}

function isCovered(wish: MediaWish, other: MediaWish): boolean {
  return other.maxBytes >= wish.maxBytes && (other.mayFetch || !wish.mayFetch);
}

function begin(wish: MediaWish, priority?: boolean): Opening {
  const { link } = wish;
  const unwanted = new AbortController();
  const signal = AbortSignal.any([unwanted.signal, accountEnd.signal]);
  const end = () => {
    if (openings.get(link) === opening) openings.delete(link);
  };
  const opening: Opening = {
    wish,
    callers: 0,
    giveUp() {
      end();
      unwanted.abort(cancelled());
    },
    result: withJournal(link, async (note) => {
      // What is here waits for no server.
      const here = await openFromHere(wish, signal, note);
      const file =
        here ??
        (await inTurn({ signal, priority }, note, () => {
          // What belongs to a chat stays here, and is needed again by whoever scrolls back.
          if (wish.chat) opening.giveUp = null;
          return downloadMedia(wish, signal, note);
        }));
      const shown = await withoutAddresses(file);
      signal.throwIfAborted();
      return addOpenedMedia(link, file, shown);
    }).finally(end),
  };
  openings.set(link, opening);
  return opening;
}

/** Does the job, and writes down how it went. */
async function withJournal(
  link: string,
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
    const opened = await job(note);
    finishProcess(id, true);
    return opened;
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') {
      note('info', 'Отменено', 'компонент скрылся из вида');
    } else if (error instanceof UnaskedMediaError) {
      note('info', 'Открою по нажатию');
    } else {
      note('error', 'Не получилось', error instanceof Error ? error.message : String(error));
    }
    finishProcess(id, false);
    throw error;
  }
}

/** Waits for a slot and does the job in it. */
async function inTurn<Result>(
  options: SlotOptions,
  note: NoteStep,
  job: () => Promise<Result>,
): Promise<Result> {
  const ahead = downloadsAhead();
  const startedAt = performance.now();
  if (ahead !== null) {
    const limit = `одновременно качаем не больше ${downloadSlotLimit()} файлов`;
    note('info', 'Жду очереди', `${limit}, впереди ${ahead}`);
  }
  await acquireDownloadSlot(options);
  try {
    if (ahead !== null) {
      const waitedS = (performance.now() - startedAt) / 1000;
      note('ok', 'Место в очереди получено', `ждали ${waitedS.toFixed(1)}с`);
    }
    return await job();
  } finally {
    releaseDownloadSlot();
  }
}

function describe(link: string): string {
  const url = link.trim().replace(/^aesgcm:/i, 'https:');
  if (!URL.canParse(url)) return 'вложение';
  const { pathname, host } = new URL(url);
  return `${pathname.split('/').findLast(Boolean) ?? 'файл'} с ${host}`;
}

function cancelled(): DOMException {
  return new DOMException('Загрузка отменена', 'AbortError');
}
