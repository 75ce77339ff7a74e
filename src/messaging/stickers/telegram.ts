import { abortable } from '../../common/abortable';
import type { NetFetchResult } from '../../common/bridge';
import { parseJson } from '../../common/net-answer';
import { isRecord } from '../../common/record';
import { TELEGRAM_RELAY_URL } from '../../platform/build';
import { detectPlatform } from '../../platform/detect';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { fetchFile } from '../../platform/net/fetch-file';
import { platformNetFetch } from '../../platform/net/net-fetch';

const TELEGRAM_API_URL = 'https://api.telegram.org';
/** Telegram takes no sticker above half a megabyte. */
const MOST_FILE_BYTES = 1024 * 1024;
/** Somebody watches the import, and a silent address may have a successor. */
const ANSWER_LIMIT_MS = 30_000;
const FILE_LIMIT_MS = 60_000;
const LONGEST_ANSWER = 200;

/** The user's bot, and where it is spoken to. */
export interface TelegramBot {
  token: string;
  /** Addresses that answer as Telegram's Bot API does, in the order in which they are asked. */
  endpoints: readonly string[];
}

export function telegramEndpoints(relayUrl = TELEGRAM_RELAY_URL): string[] {
  if (!relayUrl) return [TELEGRAM_API_URL];
  return detectPlatform() === 'android' ? [relayUrl] : [relayUrl, TELEGRAM_API_URL];
}

/** Calls a method of the Bot API, at each address until one does it. */
export async function telegramCall(
  bot: TelegramBot,
  method: string,
  params: Record<string, string>,
): Promise<unknown> {
  let problem = '';
  for (const endpoint of [...bot.endpoints]) {
    const host = new URL(endpoint).host;
    appLog.info('upload', 'tg api', { method, host });
    const url = `${endpoint}/bot${pathOf(bot)}/${method}?${new URLSearchParams(params)}`;
    const asking = platformNetFetch({ url, responseType: 'json' });
    const answer = await abortable(asking, AbortSignal.timeout(ANSWER_LIMIT_MS)).catch(
      (): NetFetchResult => ({ ok: false, error: `${host} не отвечает` }),
    );
    const reply = replyIn(answer);
    if (reply?.ok === true) {
      putFirst(bot, endpoint);
      return reply.result;
    }
    problem = withoutToken(
      reply ? describeRefusal(reply, method) : `Telegram недоступен. ${answer.error ?? ''}`,
      bot,
    ).trim();
    appLog.marker('TG_API_FAIL', { method, host, error: problem });
  }
  throw new Failure('telegram_refused', problem);
}

/** Fetches a file that Telegram keeps. */
export async function telegramGetFile(bot: TelegramBot, fileId: string): Promise<Blob> {
  const file = await telegramCall(bot, 'getFile', { file_id: fileId });
  const path = isRecord(file) && file.file_path;
  if (typeof path !== 'string' || !path) {
    throw new Failure('telegram_refused', 'Telegram: нет file_path для стикера');
  }
  for (const endpoint of [...bot.endpoints]) {
    try {
      const url = `${endpoint}/file/bot${pathOf(bot)}/${path}`;
      const { bytes, contentType } = await fetchFile(url, {
        maxBytes: MOST_FILE_BYTES,
        signal: AbortSignal.timeout(FILE_LIMIT_MS),
      });
      return new Blob([bytes], { type: contentType });
    } catch (error) {
      const { host } = new URL(endpoint);
      appLog.warn('upload', 'tg file fail', { host, error: withoutToken(String(error), bot) });
    }
  }
  throw new Failure('telegram_refused', 'Telegram: не скачался файл стикера');
}

function replyIn({ json, text }: NetFetchResult): Record<string, unknown> | null {
  const reply = json ?? parseJson(text ?? '')?.json;
  return isRecord(reply) && 'ok' in reply ? reply : null;
}

function describeRefusal(reply: Record<string, unknown>, method: string): string {
  const { error_code: code, description } = reply;
  const said = typeof description === 'string' ? description.slice(0, LONGEST_ANSWER) : '';
  if (code === 401 || code === 404) {
    return `Telegram отвечает «не найдено». Обычно это значит, что токен бота недействителен – его отозвали или перевыпустили. Укажи токен своего бота в Параметрах. Ответ сервера: ${said}`;
  }
  if (said.includes('STICKERSET_INVALID')) return 'В Telegram нет такого пака. Проверь ссылку.';
  return said || `Telegram API ${method} HTTP ${code ?? '?'}`;
}

/** The next request goes first to whoever has answered, and doesn't wait for the others again. */
function putFirst(bot: TelegramBot, endpoint: string): void {
  bot.endpoints = [endpoint, ...bot.endpoints.filter((other) => other !== endpoint)];
}

/** Whatever the user has pasted stays one part of the path. */
function pathOf({ token }: TelegramBot): string {
  return encodeURIComponent(token).replaceAll('%3A', ':');
}

/** Servers like to repeat an address that they don't know, and of a long answer only the start is left. */
function withoutToken(text: string, bot: TelegramBot): string {
  return text
    .replaceAll(pathOf(bot), '…')
    .replaceAll(bot.token, '…')
    .replace(/bot\d+(?::|%3A)[\w-]*/gi, 'bot…');
}
