/*
 * Turns a request for a public address into one plain result: parsed JSON, text or base64, or an
 * error in words. The address is checked first, then a desktop host is preferred, then the phone's
 * client, then the page's own fetch. Failures of the last two become results here, while a
 * rejection by the host goes through to the caller.
 */
import { getHostBridge, hasDesktopHost } from '../../bridge/bridge';
import { phonePlugin } from '../../bridge/mobile';
import type { NetFetchRequest, NetFetchResult } from '../../common/bridge';
import { bytesToBase64 } from '../../common/bytes';
import { describeRefusal, NET_FETCH_MAX_BYTES, parseJson } from '../../common/net-answer';
import { isPublicHttpUrl } from '../../common/public-url';
import { collectBytes } from './collect-bytes';
import { FetchFileError } from './fetched-file';
import { nativeNetFetch } from './native-fetch';
import { withPageRequest } from './page-request';

const TELEGRAM_API_DOMAIN = 'telegram.org';
/**
 * Browsers word a request without an answer differently, hence several patterns and no regard for
 * case.
 */
const NO_CONNECTION = /failed to fetch|networkerror|cors|load failed/i;

/**
 * Fetches what fits into one answer from a public address, whichever way this build has. For files
 * there is `fetchFile`.
 */
export async function platformNetFetch(request: NetFetchRequest): Promise<NetFetchResult> {
  const url = request.url.trim();
  if (url === '') return { ok: false, error: 'пустой URL' };
  // This stands before the choice of a client, so the host isn't asked for a refused address
  // either.
  if (!isPublicHttpUrl(url)) return { ok: false, error: 'URL not allowed' };
  // The host's own member: on some systems the merged one is this very function.
  const host = getHostBridge();
  if (host?.netFetch && hasDesktopHost()) return host.netFetch(request);
  try {
    const http = phonePlugin('CapacitorHttp');
    // Without await here, a rejection would leave the function past the catch below.
    return await (http
      ? nativeNetFetch(http, url, request.responseType)
      : browserNetFetch(url, request.responseType));
  } catch (error) {
    return { ok: false, error: explainFailure(error, url) };
  }
}

async function browserNetFetch(
  url: string,
  responseType: NetFetchRequest['responseType'],
): Promise<NetFetchResult> {
  return withPageRequest(url, {}, async ({ status, headers, ok }, pieces) => {
    const head = { status, contentType: headers.get('content-type') ?? '' };
    // A missing header gives 0 and an unreadable one NaN; both become undefined, meaning that the
    // size is unknown.
    const size = Number(headers.get('content-length')) || undefined;
    let body: ArrayBuffer;
    try {
      body = await collectBytes(pieces, { size }, { maxBytes: NET_FETCH_MAX_BYTES });
    } catch (error) {
      if (error instanceof FetchFileError && error.problem === 'too-large') {
        return { ok: false, error: error.message, ...head };
      }
      // A good answer that breaks off is a failure and goes to the caller's catch; a bad one is
      // still reported with its status.
      if (ok) throw error;
      // The answer is bad enough without the rest of its text.
      body = new ArrayBuffer();
    }
    // Refusals skip this branch: even where bytes were asked for, their body is read as text for
    // the error.
    if (ok && responseType === 'arrayBuffer') {
      return { ok, base64: bytesToBase64(new Uint8Array(body)), ...head };
    }
    const text = new TextDecoder().decode(body);
    if (!ok) return { ok, ...describeRefusal(status, text), ...head };
    if (responseType === 'text') return { ok, text, ...head };
    const parsed = parseJson(text);
    return parsed ? { ok, ...parsed, ...head } : { ok: false, error: 'Invalid JSON', ...head };
  });
}

function explainFailure(error: unknown, url: string): string {
  const message = error instanceof Error ? error.message : String(error);
  // Other messages, such as that of the silence timeout, already explain themselves.
  if (!NO_CONNECTION.test(message)) return message;
  const { hostname } = new URL(url);
  // The dot matters: api.telegram.org matches, nottelegram.org does not.
  if (hostname === TELEGRAM_API_DOMAIN || hostname.endsWith(`.${TELEGRAM_API_DOMAIN}`)) {
    return 'Telegram API недоступен из этой оболочки (CORS или сеть). На вебе нужен VPN, либо поставьте пак Windows или Android.';
  }
  return `Браузер не пустил запрос к ${hostname}: ${message}. Это CORS либо обрыв сети.`;
}
