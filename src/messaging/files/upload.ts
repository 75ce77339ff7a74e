import { perAccount } from '../../chats/account';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { isSafeRedirect } from '../../common/public-url';
import { DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import type { XmppClient } from '../../session/client';
import { getDomain, requireXmpp } from '../../session/runtime';
import { missingPart } from '../../session/server-parts';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { formatMegabytes, MAX_STORED_BYTES } from './file-size';
import { isOwnServer, noteUploadHost } from './known-server';
import { putFile, type UploadOptions } from './put-file';
import { UploadError, uploadErrorFromIq } from './upload-error';

const SLOT_LIMIT_MS = 90_000;
const ANY_TYPE = 'application/octet-stream';

export interface UploadedFile {
  /** Where everybody who knows the address can fetch the file. */
  getUrl: string;
  putUrl: string;
}

interface Slot extends UploadedFile {
  headers: Headers;
}

/** What each account's server has said; a question without an answer is asked again. */
const limits = perAccount(() => ({ asked: null as Promise<number | null> | null }));

/**
 * Puts a file on the household's server (XEP-0363). Fails with an `UploadError` when the server
 * will never take it, and with any other error when a later try may succeed.
 */
export async function uploadFile(
  file: Blob,
  name: string,
  mime: string,
  { signal, onProgress }: UploadOptions = {},
): Promise<UploadedFile> {
  const client = requireXmpp();
  if (file.size === 0) throw new UploadError('Пустой файл');
  await checkUploadSize(file.size);
  signal?.throwIfAborted();
  const type = mime || ANY_TYPE;
  const { getUrl, putUrl, headers } = await requestSlot(client, { name, size: file.size, type });
  signal?.throwIfAborted();
  await putFile(putUrl, file, headers, { signal, onProgress });
  noteUploadHost(getUrl);
  appLog.info('upload', 'PUT ok', { getUrl, putUrl });
  return { getUrl, putUrl };
}

/** Fails when the server would refuse a sealed file of this size. */
export async function checkUploadSize(bytes: number): Promise<void> {
  if (bytes > MAX_STORED_BYTES) {
    throw new UploadError('Файл больше 2 ГБ – такой размер не отправляем', true);
  }
  const limit = await fetchUploadLimit();
  if (limit === null || bytes <= limit) return;
  const sizes = `${formatMegabytes(bytes)}, а сервер принимает до ${formatMegabytes(limit)}`;
  throw new UploadError(`Файл ${sizes}. Сожмите видео или отправьте ссылкой.`, true);
}

/** How many bytes the account's server takes at once; null when it doesn't say. */
export function fetchUploadLimit(): Promise<number | null> {
  const account = limits();
  account.asked ??= askLimit().catch((error) => {
    account.asked = null;
    appLog.warn('upload', 'не спросили предел размера', String(error));
    return null;
  });
  return account.asked;
}

async function askLimit(): Promise<number | null> {
  const answer = await requireXmpp().iqCaller.request(
    request('upinfo', xml('query', { xmlns: NS.DISCO_INFO })),
  );
  const fields = answer
    .getChild('query', NS.DISCO_INFO)
    ?.getChildren('x')
    .flatMap((form) => form.getChildren('field'));
  for (const field of fields ?? []) {
    const bytes = Number(field.getChildText('value'));
    if (field.attrs.var !== 'max-file-size' || !Number.isFinite(bytes) || bytes <= 0) continue;
    appLog.info('upload', 'предел сервера', { bytes, human: formatMegabytes(bytes) });
    return bytes;
  }
  appLog.info('upload', 'сервер не сообщил предел размера');
  return null;
}

async function requestSlot(
  client: XmppClient,
  { name, size, type }: { name: string; size: number; type: string },
): Promise<Slot> {
  const wish = { xmlns: NS.HTTP_UPLOAD, filename: name, size, 'content-type': type };
  const iq = request('up', xml('request', wish));
  appLog.info('upload', 'request slot', { host: iq.attrs.to, fileName: name, size, mime: type });
  let answer: XmlElement;
  try {
    answer = await client.iqCaller.request(iq, SLOT_LIMIT_MS);
  } catch (error) {
    if (error instanceof Failure && error.code === 'no_answer') {
      throw new UploadError('Сервер не ответил на запрос загрузки (90с)');
    }
    const missing = error instanceof StanzaRefusal && (await missingPart('files'));
    const refusal = missing ? new UploadError(errorText(missing), true) : uploadErrorFromIq(error);
    if (!refusal) throw error;
    appLog.warn('upload', 'сервер отказал в слоте', { size, reason: refusal.message });
    throw refusal;
  }
  const slot = answer.getChild('slot', NS.HTTP_UPLOAD) ?? answer.getChild('slot');
  if (!slot) throw new UploadError('Сервер не выдал upload slot');
  const put = slot.getChild('put');
  const putUrl = webAddress(put?.attrs.url);
  const getUrl = webAddress(slot.getChild('get')?.attrs.url);
  if (!put || !putUrl || !getUrl) throw new UploadError('Нет put/get URL в slot');
  return { putUrl, getUrl, headers: headersOf(put, type) };
}

/**
 * In the form that addresses have between programs. The sender seals this one as their own words, so
 * the server must not be able to add any. Nor may it lead into the home network, unless it stands there
 * itself.
 */
function webAddress(text = ''): string | null {
  const url = URL.canParse(text) ? new URL(text) : null;
  return url && (isOwnServer(url.href) || isSafeRedirect(url.href)) ? url.href : null;
}

function headersOf(put: XmlElement, type: string): Headers {
  const headers = new Headers({ 'Content-Type': type });
  for (const header of put.getChildren('header')) {
    const value = header.getText();
    if (!header.attrs.name || !value) continue;
    try {
      headers.set(header.attrs.name, value);
    } catch {
      // Not a header at all; the server says what it thinks of an upload without it.
    }
  }
  return headers;
}

function request(purpose: string, child: XmlElement): XmlElement {
  const to = `share.${getDomain() ?? DEFAULT_CHAT_DOMAIN}`;
  return xml('iq', { type: 'get', to, id: newStanzaId(purpose) }, child);
}
