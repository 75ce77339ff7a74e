import type { BareJid } from '../../common/jid';
import { formatFileSize } from '../../kit/file-size';
import { showToast } from '../../kit/toast';
import { MAX_STORED_BYTES } from '../../messaging/files/file-size';
import { TAG_BYTES } from '../../messaging/files/gcm';
import { fetchUploadLimit } from '../../messaging/files/upload';
import { requestComposerFocus } from '../parts/focus';
import { type AttachMode, addStaged, getStaged, removeStaged } from './staged';

const EXTENSIONS = [
  ['image/png', 'png'],
  ['image/jpeg', 'jpg'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
  ['video/', 'mp4'],
  ['audio/', 'ogg'],
] as const;

/** Lays files ready in a chat, unless one is too large. The user still sees them before they go. */
export function stageFiles(chat: BareJid, given: readonly File[], mode: AttachMode = 'auto'): void {
  const files = withoutEmpty(given);
  if (files.length === 0 || isRefused(files, MAX_STORED_BYTES)) return;
  const ids = addStaged(chat, files, mode);
  requestComposerFocus();
  // The server is asked only once, and nobody waits for its first answer.
  void fetchUploadLimit().then((limit) => {
    const isStaged = getStaged(chat).some(({ id }) => ids.includes(id));
    if (limit === null || !isStaged || !isRefused(files, limit)) return;
    for (const id of ids) removeStaged(chat, id);
  });
}

/** Nobody misses them, so they don't hold up the others. */
function withoutEmpty(files: readonly File[]): File[] {
  const names = files.filter(({ size }) => size === 0).map(({ name }) => `«${name}»`);
  if (names.length === 1) showToast(`${names[0]} – пустой файл, его не отправляем`);
  else if (names.length > 1) showToast(`${names.join(', ')} – пустые файлы, их не отправляем`);
  return files.filter(({ size }) => size > 0);
}

/** Says which of the files can't be sent. */
function isRefused(files: readonly File[], limit: number): boolean {
  const tooLarge = files.find(({ size }) => size + TAG_BYTES > limit);
  if (!tooLarge) return false;
  const size = formatFileSize(limit);
  showToast(`«${tooLarge.name}» больше ${size} – такой размер не отправляем`);
  return true;
}

/** A folder comes as a file that nobody can read. */
export function filesFromDataTransfer({ items }: DataTransfer): File[] {
  const entries = [...items].filter(({ kind }) => kind === 'file');
  const folder = entries.find((item) => item.webkitGetAsEntry()?.isDirectory)?.getAsFile();
  if (folder) showToast(`«${folder.name}» – папка. Отправить можно только файлы.`);
  return folder ? [] : entries.flatMap((item) => item.getAsFile() ?? []);
}

/** A screenshot has no name of its own. */
export function filesFromPaste(clipboard: DataTransfer): File[] {
  const now = Date.now();
  return filesFromDataTransfer(clipboard).map((file, at) =>
    namePastedBlob(file, `paste-${now}-${at}`),
  );
}

function namePastedBlob(file: File, name: string): File {
  if (file.name) return file;
  const { type } = file;
  const extension = EXTENSIONS.find(([start]) => type.startsWith(start))?.[1] ?? 'bin';
  return new File([file], `${name}.${extension}`, { type });
}
