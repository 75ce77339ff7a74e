/*
 * Fetches through the phone shell's HTTP plugin, either as an answer for a caller that reads `ok`,
 * or as a file. Both ways go through `askNatively`, which follows redirects by itself and judges
 * each target before asking for it. It takes the first address as given, so callers have to check
 * that one. `nativeNetFetch` reports refusals and bad statuses in its result, while
 * `nativeFetchFile` throws a `FetchFileError`.
 */
import type { HttpOptions, HttpResponse } from '@capacitor/core';
import type { PhonePlugins } from '../../bridge/phone-plugins';
import { abortable } from '../../common/abortable';
import type { NetFetchRequest, NetFetchResult } from '../../common/bridge';
import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import { NET_FETCH_MAX_BYTES } from '../../common/net-answer';
import { isSafeRedirect } from '../../common/public-url';
import { isRecord } from '../../common/record';
import { collectBytes } from './collect-bytes';
import { type FetchedFile, FetchFileError, type FetchFileOptions, heard } from './fetched-file';

type Http = Pick<PhonePlugins['CapacitorHttp'], 'get'>;
type Kind = HttpOptions['responseType'];

const ERROR_TEXT_LENGTH = 400;
/**
 * Five are followed, which makes six requests at most.
 */
const MOST_REDIRECTS = 5;

/** Asks through the Android shell, whose client isn't held to the limits of a page. */
export async function nativeNetFetch(
  http: Http,
  url: string,
  responseType: NetFetchRequest['responseType'],
): Promise<NetFetchResult> {
  const kind = kindOf(responseType);
  const { response, refusal } = await askNatively(http, url, kind);
  if (refusal) return { ok: false, status: response.status, error: refusal };
  return shapeResponse(response, kind);
}

/** The same for a file. The shell hands it over as one text, which limits its size. */
export async function nativeFetchFile(
  http: Http,
  url: string,
  options: FetchFileOptions,
): Promise<FetchedFile> {
  const { signal } = options;
  // An abort only ends the waiting: the plugin is given no signal, so its request runs on.
  const asked = abortable(askNatively(http, url, 'arraybuffer'), signal);
  const { response, refusal } = await heard(asked, signal);
  const { status, data } = response;
  // Comes before the check of the status, as a refused redirect still has its 3xx status and would
  // otherwise be reported as 'status'.
  if (refusal) throw new FetchFileError('refused', refusal, status);
  if (!isSuccess(status)) throw new FetchFileError('status', `HTTP ${status}`, status);
  const base64 = base64In(data);
  if (!base64) throw new FetchFileError('network', 'пустой файл', status);
  const whole = base64ToBytes(base64);
  // The whole file goes in as one piece, so that `maxBytes`, `onProgress` and `onPiece` work as
  // elsewhere. Without a status the count begins at 0, and with a `start` of 300,000 the first
  // 300,000 bytes are cut off.
  const bytes = await collectBytes([whole], { size: whole.length }, options);
  return { bytes, contentType: headerOf(response, 'Content-Type'), status, via: 'bridge' };
}

/** Follows redirects, each of which is judged before. `refusal` says why one was not followed. */
async function askNatively(
  http: Http,
  url: string,
  responseType: Kind,
): Promise<{ response: HttpResponse; refusal?: string }> {
  // In milliseconds, and for each request anew, not for the whole chain.
  const limits = { connectTimeout: 25_000, readTimeout: 60_000 };
  let current = url;
  for (let redirects = 0; ; redirects++) {
    // If the plugin followed redirects itself, their targets would be asked before they could be
    // judged.
    const options = { url: current, responseType, disableRedirects: true, ...limits };
    const response = await http.get(options);
    const { status } = response;
    if (status < 300 || status > 399) return { response };
    // Resolved against the latest address, so a relative location works after earlier redirects
    // too.
    const target = redirectTarget(headerOf(response, 'Location'), current);
    if (!target) return { response, refusal: 'URL not allowed' };
    if (redirects === MOST_REDIRECTS) return { response, refusal: 'слишком много перенаправлений' };
    current = target;
  }
}

function kindOf(responseType: NetFetchRequest['responseType']): Kind {
  if (responseType === 'arrayBuffer') return 'arraybuffer';
  // Anything else is asked for as JSON, also when no type is given.
  return responseType === 'text' ? 'text' : 'json';
}

/** Null when it must not be followed. */
function redirectTarget(location: string, current: string): string | null {
  // An empty location would resolve to the current address and ask it again.
  if (location.trim() === '' || !URL.canParse(location, current)) return null;
  const { href } = new URL(location, current);
  return isSafeRedirect(href) ? href : null;
}

function shapeResponse(response: HttpResponse, kind: Kind): NetFetchResult {
  const { status, data } = response;
  const head = { status, contentType: headerOf(response, 'Content-Type') };
  if (!isSuccess(status)) {
    // The body of a failure goes along as `json` when it is a record, or as shortened `text` when
    // it is a string.
    return {
      ...{ ok: false, error: `HTTP ${status}`, ...head },
      ...(isRecord(data) && { json: data }),
      ...(typeof data === 'string' && { text: data.slice(0, ERROR_TEXT_LENGTH) }),
    };
  }
  const tooLarge = { ok: false, error: 'response too large', ...head };
  if (kind === 'arraybuffer') {
    const base64 = base64In(data);
    if (!base64) return { ok: false, error: 'пустой файл', ...head };
    // Four characters carry three bytes. Padding isn't taken off, so the result may be up to two
    // bytes too high: 8 characters count as 6 bytes even if they hold 4.
    const size = Math.floor((base64.length * 3) / 4);
    return size > NET_FETCH_MAX_BYTES ? tooLarge : { ok: true, base64, ...head };
  }
  if (kind === 'json') return { ok: true, json: data, ...head };
  // The shell may hand over parsed data although text was asked for, so that is turned back into
  // text.
  const text = typeof data === 'string' ? data : JSON.stringify(data);
  return text.length > NET_FETCH_MAX_BYTES ? tooLarge : { ok: true, text, ...head };
}

function base64In(data: unknown): string | null {
  // An empty text counts as no data, and both callers report it as an empty file.
  if (typeof data === 'string') return data || null;
  if (data instanceof ArrayBuffer) return bytesToBase64(new Uint8Array(data));
  if (data instanceof Uint8Array) return bytesToBase64(data);
  // Looks inside an object whose own `data` field holds the content.
  return isRecord(data) ? base64In(data.data) : null;
}

function isSuccess(status: number): boolean {
  return status >= 200 && status < 300;
}

function headerOf({ headers = {} }: HttpResponse, name: string): string {
  // Finds a name as it is given or in lower case, not in other spellings. Of a list of values the
  // first one is taken.
  const [value] = [headers[name] ?? headers[name.toLowerCase()]].flat();
  return value ?? '';
}
