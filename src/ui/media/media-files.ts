import { chatOfMessage } from '../../chats/conversation';
import { mediaLinkOf } from '../../chats/media-kind';
import type { ChatMessage } from '../../chats/types';
import type { SaveFileResult } from '../../common/bridge';
import { bytesToHex } from '../../common/bytes';
import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { openMediaFile } from '../../messaging/files/decrypt-media';
import { blobUrlFor } from '../../messaging/sending/own-files';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { saveFailure, saveFile } from '../../platform/save-file';

const HEAD_BYTES = 32;
const WEB_PAGE = /^\s*<(?:!doctype\s+)?html/i;
const NAMED_PAGE = /\.(?:html?|xml)$/i;

interface FileFacts {
  fileName?: string;
  mime?: string;
  /** Where its message stands. */
  chat?: BareJid;
}

/** Saves the file of a message and says how that went, unless the user has changed their mind. */
export async function downloadFileOf(message: ChatMessage): Promise<void> {
  const url = fileUrlOf(message);
  if (!url) return;
  const result = await saveMedia(url, factsOf(message));
  if (result.ok) showToast(result.path ? `Сохранено: ${result.path}` : 'Сохранено');
  else if (!result.canceled) showToast(result.error);
}

export function factsOf(message: ChatMessage): FileFacts {
  const { fileName, mime } = message;
  return { fileName, mime, chat: chatOfMessage(message) };
}

/** Where the file of a message is had: what this device has sent needs no download. */
export function fileUrlOf({ id, mediaUrl, body }: ChatMessage): string | undefined {
  return blobUrlFor(id) ?? mediaUrl ?? mediaLinkOf(body);
}

/** Hands a file to the user to keep. Never fails: the answer says what went wrong. */
export async function saveMedia(url: string, facts: FileFacts = {}): Promise<SaveFileResult> {
  try {
    const file = await mediaToFile(url, facts);
    const problem = await problemOf(file);
    if (problem) {
      const { name: fileName, type, size: bytes } = file;
      const start = new Uint8Array(await file.slice(0, 8).arrayBuffer());
      const head = bytesToHex(start).replace(/..(?=.)/g, '$& ');
      appLog.warn('ui', 'media payload rejected', { fileName, mime: type, bytes, head });
      return { ok: false, error: problem };
    }
    const result = await saveFile(file, file.name);
    if (result.ok) appLog.info('ui', 'file saved', { path: result.path, bytes: file.size });
    if (result.ok || result.canceled) return result;
    appLog.warn('ui', 'saveMedia failed', result);
    return { ok: false, error: errorText(saveFailure(result)) };
  } catch (error) {
    appLog.warn('ui', 'saveMedia failed', error);
    return { ok: false, error: errorText(error) };
  }
}

/** A message's file, opened, with the name that it goes by. */
export async function mediaToFile(url: string, facts: FileFacts = {}): Promise<File> {
  const { fileName, mime, chat } = facts;
  const blob = await openMediaFile(url, mime, { chat });
  const type = mime || blob.type || 'application/octet-stream';
  return new File([blob], downloadFileName(url, fileName, type), { type });
}

/** The name under which a file is kept. */
function downloadFileName(url: string, fileName = '', mime = ''): string {
  return fileName.trim() || nameInUrl(url) || `orvanta-${Date.now()}.${extensionOf(mime)}`;
}

function nameInUrl(url: string): string | null {
  try {
    const { pathname } = new URL(url.replace(/^aesgcm:/i, 'https:'));
    const last = pathname.split('/').findLast(Boolean) ?? '';
    return last.includes('.') ? decodeURIComponent(last) : null;
  } catch {
    return null;
  }
}

function extensionOf(mime: string): string {
  const [kind, subtype = ''] = mime.toLowerCase().split(';')[0]?.split('/') ?? [];
  if (kind === 'image') return subtype || 'img';
  if (kind === 'video') return subtype.includes('webm') ? 'webm' : 'mp4';
  if (kind === 'audio' && /^(?:webm|ogg)$/.test(subtype)) return 'webm';
  if (kind === 'audio' && /^(?:mp4|aac|m4a)$/.test(subtype)) return 'm4a';
  return 'bin';
}

/** What a server may send in place of a file that it no longer has. */
async function problemOf(file: File): Promise<string | null> {
  if (file.size === 0) {
    return 'Сервер отдал пустой файл (0 байт). Вложение скорее всего уже удалено.';
  }
  const isPageExpected = /html|xml/i.test(file.type) || NAMED_PAGE.test(file.name);
  if (isPageExpected || !WEB_PAGE.test(await file.slice(0, HEAD_BYTES).text())) return null;
  return `Вместо файла пришло что-то другое (${file.size} байт). Возможно, сервер отдал страницу с ошибкой.`;
}
