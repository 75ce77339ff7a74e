import { getBridge } from '../bridge/bridge';
import { isNativeAndroid } from '../bridge/mobile';
import type {
  PlatformBridge,
  SaveFileRequest,
  SaveFileResult,
  UnsavedFile,
} from '../common/bridge';
import { base64ToBytes } from '../common/bytes';
import { sanitizeSaveFileName } from '../common/file-name';
import { harmlessType } from './blob-type';
import { Failure } from './failure';
import { giveBack } from './give-back';

/** So much of a file is in memory at once. */
const PIECE_BYTES = 1 << 20;
const RELEASE_AFTER_MS = 2_000;

type SaveHost = Pick<
  PlatformBridge,
  'fileSaveOpen' | 'fileSaveWrite' | 'fileSaveFinish' | 'fileSaveCancel'
>;

/** What some browsers offer beside downloads. */
interface SavePicker {
  showSaveFilePicker?(options: { suggestedName: string }): Promise<FileSystemFileHandle>;
}

/** Lets the user keep a file of any size. Never fails: the answer tells what came of it. */
export async function saveFile(file: Blob, fileName: string): Promise<SaveFileResult> {
  const { fileSaveOpen, fileSaveWrite, fileSaveFinish, fileSaveCancel } = getBridge();
  if (fileSaveOpen && fileSaveWrite && fileSaveFinish && fileSaveCancel) {
    const host = { fileSaveOpen, fileSaveWrite, fileSaveFinish, fileSaveCancel };
    return answered(() => saveThroughHost(host, file, fileName));
  }
  // Its pages can't download, and this shell was built without files.
  if (isNativeAndroid()) return { ok: false, error: 'not available' };
  return answered(() => saveByPage(file, fileName));
}

/** What the user hears when a file wasn't saved. */
export function saveFailure(answer: UnsavedFile): Failure {
  const reason = answer.canceled ? undefined : answer.reason;
  if (reason === 'no_space') return new Failure('file_not_kept');
  return new Failure(reason === 'no_access' ? 'files_closed' : 'file_not_saved');
}

/** Where a file went that no dialog asked for, or "" after a dialog. */
export function savedPlace({ path }: { path: string }): string {
  return isNativeAndroid() ? path : '';
}

/** The bridge's `saveFile` where no host serves it. */
export function webSaveFile(request: SaveFileRequest): Promise<SaveFileResult> {
  return answered(() => {
    const { dataBase64, fileName, mime } = request;
    const type = mime || 'application/octet-stream';
    return saveByPage(new Blob([base64ToBytes(dataBase64)], { type }), fileName);
  });
}

async function answered(save: () => Promise<SaveFileResult>): Promise<SaveFileResult> {
  try {
    return await save();
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error) };
  }
}

async function saveThroughHost(
  host: SaveHost,
  file: Blob,
  fileName: string,
): Promise<SaveFileResult> {
  refuseEmpty(file);
  const opened = await host.fileSaveOpen(fileName);
  if (!opened.ok) return opened;
  const { id } = opened;
  try {
    for (let start = 0; start < file.size; start += PIECE_BYTES) {
      const piece = new Uint8Array(await file.slice(start, start + PIECE_BYTES).arrayBuffer());
      const written = await host.fileSaveWrite(id, piece);
      if (!written.ok) return written;
      giveBack(piece);
    }
    return await host.fileSaveFinish(id);
  } finally {
    // Nothing is left to cancel once it is finished.
    host.fileSaveCancel(id);
  }
}

async function saveByPage(file: Blob, fileName: string): Promise<SaveFileResult> {
  refuseEmpty(file);
  const name = sanitizeSaveFileName(fileName);
  const handle = await pickPlace(name);
  if (handle === 'canceled') return { ok: false, canceled: true };
  if (!handle) return downloadFile(file, name);
  try {
    // The chosen file changes only when all has been written.
    await file.stream().pipeTo(await handle.createWritable());
    return { ok: true, path: handle.name, bytes: file.size };
  } catch {
    return downloadFile(file, name);
  }
}

/** Null where the browser shows no dialog, as when the user's click is too long ago. */
async function pickPlace(suggestedName: string): Promise<FileSystemFileHandle | 'canceled' | null> {
  try {
    return (await (window as SavePicker).showSaveFilePicker?.({ suggestedName })) ?? null;
  } catch (error) {
    return error instanceof DOMException && error.name === 'AbortError' ? 'canceled' : null;
  }
}

function downloadFile(file: Blob, name: string): SaveFileResult {
  // Some browsers open it instead, and it would run as part of this client.
  const url = URL.createObjectURL(file.slice(0, file.size, harmlessType(file.type)));
  const link = document.createElement('a');
  Object.assign(link, { href: url, download: name, rel: 'noopener' });
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(url), RELEASE_AFTER_MS);
  return { ok: true, path: name, bytes: file.size };
}

function refuseEmpty(file: Blob): void {
  if (file.size === 0) throw new Error('empty data');
}
