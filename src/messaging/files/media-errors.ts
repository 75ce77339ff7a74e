import { spreadPauseMs } from '../../common/retry-delay';
import { Failure } from '../../platform/failure';
import type { FetchFileError } from '../../platform/net/fetched-file';

const MOST_RETRIES = 6;
const RETRY_PAUSES = { firstMs: 1000, longestMs: 30_000 };

/** What is known of a file that could not be fetched. */
export interface MediaFetchDetail {
  host: string;
  origin: string;
  shell: 'desktop' | 'android' | 'browser';
  hasBridge: boolean;
  /** 'closed': the server is there, but lets no page of another origin read. */
  problem: FetchFileError['problem'] | 'closed';
  status?: number;
  bridgeError?: string;
  fetchError?: string;
}

export class MediaFetchError extends Failure {
  override readonly name = 'MediaFetchError';
  constructor(readonly facts: MediaFetchDetail) {
    super('file_not_fetched', explainMediaFetchFailure(facts));
  }
}

export class MediaKeyError extends Failure {
  override readonly name = 'MediaKeyError';
  constructor(message = 'Ключ вложения не подходит. Файл повреждён или зашифрован другим ключом.') {
    super('file_not_opened', message);
  }
}

/** What became of a file: its key is wrong, the network may do better soon, or neither. */
export function classifyMediaError(error: unknown): 'key' | 'network' | 'other' {
  if (error instanceof MediaKeyError) return 'key';
  if (!(error instanceof MediaFetchError)) return 'other';
  const { problem, status = 0 } = error.facts;
  const mayPass = problem === 'network' || status >= 500 || status === 408 || status === 429;
  return mayPass ? 'network' : 'other';
}

/** Whether the server no longer has the file. */
export function isGoneFile(error: unknown): boolean {
  return error instanceof MediaFetchError && isGoneStatus(error.facts.status);
}

/** How long to wait before the next try, after so many retries; null when there is none. */
export function mediaRetryDelay(error: unknown, attempt: number): number | null {
  if (classifyMediaError(error) !== 'network' || attempt >= MOST_RETRIES) return null;
  return spreadPauseMs(RETRY_PAUSES, attempt + 1);
}

function explainMediaFetchFailure(detail: MediaFetchDetail): string {
  const { origin, shell, hasBridge, problem, status } = detail;
  const host = detail.host || 'сервер';
  if (problem === 'status' && status) return explainStatus(host, status);
  if (problem === 'closed') {
    return (
      `Браузер не дал забрать файл с ${host}: сервер вложений не отвечает заголовком доступа ` +
      '(CORS). Показ работает, скачивание – нет. Лечится на сервере, заголовком ' +
      'Access-Control-Allow-Origin.'
    );
  }
  if (problem === 'network' && shell !== 'browser' && !hasBridge) {
    return (
      `Оболочка не дала мост для скачивания, а напрямую из ${origin} браузер к ${host} не ` +
      'пускает. Обновите приложение.'
    );
  }
  if (problem === 'network') {
    return (
      `Не удалось достучаться до ${host}. Похоже на обрыв сети или блокировку провайдером – ` +
      'проверьте VPN.'
    );
  }
  return `Не удалось скачать с ${host}.`;
}

function isGoneStatus(status?: number): boolean {
  return status === 404 || status === 410;
}

function explainStatus(host: string, status: number): string {
  if (isGoneStatus(status)) {
    return (
      `Файл на ${host} больше не лежит (${status}). Скорее всего, у сервера истёк срок хранения ` +
      'вложений.'
    );
  }
  if (status === 401 || status === 403) {
    return `${host} не отдаёт файл (${status}). Ссылка на вложение просрочена или закрыта правами.`;
  }
  return `${host} ответил ${status} и файл не отдал.`;
}
