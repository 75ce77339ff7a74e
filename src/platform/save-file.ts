import type { SaveFileResult } from '../common/bridge';

const RELEASE_AFTER_MS = 2_000;

/** Hands a file to the user to keep. */
export async function saveFile(file: Blob, fileName: string): Promise<SaveFileResult> {
  return downloadFile(file, fileName);
}

function downloadFile(file: Blob, fileName: string): SaveFileResult {
  const url = URL.createObjectURL(file);
  const link = document.createElement('a');
  Object.assign(link, { href: url, download: fileName, rel: 'noopener' });
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(url), RELEASE_AFTER_MS);
  return { ok: true, path: fileName, bytes: file.size };
}
