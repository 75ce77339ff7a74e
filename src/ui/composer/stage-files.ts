import { formatFileSize } from '../../kit/file-size';
import { showToast } from '../../kit/toast';
import { requestComposerFocus } from './focus';
import { type AttachMode, addStaged } from './staged';

const EXTENSIONS = [
  ['image/png', 'png'],
  ['image/jpeg', 'jpg'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
  ['video/', 'mp4'],
  ['audio/', 'ogg'],
] as const;

const MAX_ATTACHMENT_BYTES = 1.5 * 1024 ** 3;

/** Lays files ready in a chat, all or none. The user still sees them before they go. */
export function stageFiles(chat: string, files: readonly File[], mode: AttachMode = 'auto'): void {
  if (files.length === 0) return;
  const tooLarge = files.find(({ size }) => size > MAX_ATTACHMENT_BYTES);
  if (tooLarge) {
    const size = formatFileSize(MAX_ATTACHMENT_BYTES);
    showToast(`«${tooLarge.name}» больше ${size} – такой размер не отправляем`);
    return;
  }
  addStaged(chat, files, mode);
  requestComposerFocus();
}

export function filesFromDataTransfer({ files, items }: DataTransfer): File[] {
  return files.length > 0 ? [...files] : [...items].flatMap((item) => item.getAsFile() ?? []);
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
