import { getBridge, hasDesktopHost } from '../../bridge/bridge';
import { isNativeAndroid } from '../../bridge/mobile';
import { appLog } from '../../platform/log';
import { fetchFile, fetchFileDirectly } from '../../platform/net/fetch-file';
import {
  type FetchedFile,
  FetchFileError,
  type FetchFileOptions,
} from '../../platform/net/fetched-file';
import type { StepKind } from '../../platform/process-journal';
import { MAX_STORED_BYTES } from './file-size';
import { isOwnServer, isWithoutCertificate } from './known-server';
import { type MediaFetchDetail, MediaFetchError } from './media-errors';

export type NoteStep = (kind: StepKind, text: string, detail?: string) => void;

const SHELLS = { desktop: 'приложение Windows', android: 'приложение Android', browser: 'браузер' };

/**
 * Fetches a file that a message names. `read` is called for each road that is tried, and takes the
 * file by the function that it gets. Fails with a `MediaFetchError`, or with the signal's reason.
 */
export async function fetchMedia<Result>(
  url: string,
  read: (fetch: (options: FetchFileOptions) => Promise<FetchedFile>) => Promise<Result>,
  noteStep: NoteStep = () => {},
): Promise<Result> {
  const shell = shellInfo();
  const host = URL.canParse(url) ? new URL(url).host : '?';
  const via = (road: typeof fetchFile) =>
    read((options) => road(url, { maxBytes: MAX_STORED_BYTES, ...options }));
  // Without encryption any name could lead to a device at home, and stand for an order there.
  if (/^http:/i.test(url) && !(isOwnServer(url) && isWithoutCertificate())) {
    throw await failure(url, { ...shell, host, problem: 'refused' });
  }
  const label = `оболочка: ${SHELLS[shell.shell]}${shell.hasBridge ? '' : ', моста нет'}`;
  noteStep('info', 'Пробую через мост приложения', label);
  try {
    return await via(fetchFile);
  } catch (error) {
    if (!(error instanceof FetchFileError)) throw error;
    const { problem, status, message: bridgeError } = error;
    const detail = { ...shell, host, problem, status, bridgeError };
    appLog.warn('upload', 'media bridge miss', detail);
    const reason = [status && `ответ ${status}`, bridgeError].filter(Boolean).join(', ');
    noteStep('warn', 'Мост не отдал файл', reason);
    if (!mayAskDirectly(url, detail)) throw await failure(url, detail);

    noteStep('info', 'Пробую напрямую из браузера', `запасной путь, origin ${shell.origin}`);
    try {
      return await via(fetchFileDirectly);
    } catch (second) {
      if (!(second instanceof FetchFileError)) throw second;
      const { problem, status = detail.status, message: fetchError } = second;
      throw await failure(url, { ...detail, problem, status, fetchError });
    }
  }
}

function shellInfo(): Pick<MediaFetchDetail, 'shell' | 'hasBridge' | 'origin'> {
  const { platform, fileFetchOpen } = getBridge();
  const origin = location.origin || location.protocol || '?';
  if (hasDesktopHost()) return { shell: 'desktop', hasBridge: !!fileFetchOpen, origin };
  const isAndroid = platform === 'android' || isNativeAndroid();
  return { shell: isAndroid ? 'android' : 'browser', hasBridge: isAndroid, origin };
}

/**
 * An address that was refused isn't asked in another way: a message could reach into the home
 * network with it. Only the household's own server may stand there.
 */
function mayAskDirectly(url: string, { problem, hasBridge }: MediaFetchDetail): boolean {
  return problem === 'refused' ? isOwnServer(url) : problem === 'network' && hasBridge;
}

async function failure(url: string, detail: MediaFetchDetail): Promise<MediaFetchError> {
  const isClosed =
    detail.problem === 'network' && detail.shell === 'browser' && (await isReachable(url));
  const known: MediaFetchDetail = isClosed ? { ...detail, problem: 'closed' } : detail;
  appLog.error('upload', 'media bytes fail', known);
  return new MediaFetchError(known);
}

/**
 * A browser says the same of a broken line and of a server that doesn't let the page in. Only the
 * household's own is asked: this request follows redirects, and they could lead into the home network.
 */
async function isReachable(url: string): Promise<boolean> {
  if (!isOwnServer(url)) return false;
  try {
    await fetch(url, { method: 'HEAD', mode: 'no-cors' });
    return true;
  } catch {
    return false;
  }
}
