import { create } from 'zustand';
import { useSession } from '../../chats/store';
import { withoutKey } from '../../common/record';
import { flushLocalHistoryNow, loadChatHistory } from '../archive/history';
import { downscaleImage, type NamedBlob } from '../files/downscale-image';
import { TAG_BYTES } from '../files/gcm';
import { keepSentFile } from '../files/kept-files';
import { checkUploadSize } from '../files/upload';
import { UploadError } from '../files/upload-error';
import { uploadSealed } from '../files/upload-sealed';
import type { OutboxItem, OutgoingFile } from './outbox-items';
import { keptFile, rememberBlobUrl } from './own-files';
import { mediaOfFile } from './own-message';
import { useSendProgress } from './send-progress';
import { findReaders } from './transmit';

const FILE_GONE = 'Файла больше нет на этом устройстве. Выберите его ещё раз.';
const RECORDING_GONE = 'Запись уже не в памяти. Снимите каку ещё раз.';

/** How far the uploads that run are, in whole percents by message id. */
export const useUploads = create<{ percent: Readonly<Record<string, number>> }>()(() => ({
  percent: {},
}));

/** Seals and uploads a queued file. Gives the link that opens it, and as what it was sent. */
export async function uploadQueued(item: OutboxItem, signal: AbortSignal) {
  const { id, to, file: chosen } = item;
  useSendProgress.getState().startSend(to, id, 'Загрузка файла...', chosen?.name);
  try {
    const original = await keptFile(id);
    if (!original || !chosen) {
      throw new UploadError(chosen?.kind === 'videonote' ? RECORDING_GONE : FILE_GONE, true);
    }
    await findReaders(item);
    const { blob, ...named } = await makeReady(original, chosen);
    const file = { ...chosen, ...named, size: blob.size };
    await checkUploadSize(file.size + TAG_BYTES);
    const onProgress = (percent: number) => showPercent(id, percent);
    const { link, sealed } = await uploadSealed(blob, { signal, onProgress });
    keepSentFile(to, link, sealed);
    await loadChatHistory(to);
    signal.throwIfAborted();
    if (blob !== original) rememberBlobUrl(id, URL.createObjectURL(blob));
    useSession.getState().patchOwnMessage(id, { body: link, ...mediaOfFile(file, link) });
    // From now on others may have the file, and after a crash nobody could tell any more where it is.
    await flushLocalHistoryNow();
    return { body: link, file };
  } finally {
    useUploads.setState(({ percent }) => ({ percent: withoutKey(percent, id) }));
  }
}

/** Only now, because the queue in which the photos wait survives the end. */
function makeReady(
  blob: Blob,
  { name, mime, shrinks }: OutgoingFile,
): Promise<NamedBlob> | NamedBlob {
  return shrinks ? downscaleImage({ blob, name, mime }) : { blob, name, mime };
}

function showPercent(id: string, percent: number): void {
  useUploads.setState((uploads) => ({ percent: { ...uploads.percent, [id]: percent } }));
}
