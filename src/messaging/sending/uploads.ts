import { create } from 'zustand';
import { useSession } from '../../chats/store';
import { withoutKey } from '../../common/record';
import { flushLocalHistoryNow, loadChatHistory } from '../archive/history';
import { TAG_BYTES } from '../files/gcm';
import { sealFileForUpload } from '../files/seal-file';
import { checkUploadSize, uploadFile } from '../files/upload';
import { UploadError } from '../files/upload-error';
import type { OutboxItem } from './outbox-items';
import { keptFile } from './own-files';
import { useSendProgress } from './send-progress';

const FILE_GONE = 'Файла больше нет на этом устройстве. Выберите его ещё раз.';

/** How far the uploads that run are, in whole percents by message id. */
export const useUploads = create<{ percent: Readonly<Record<string, number>> }>()(() => ({
  percent: {},
}));

/** Seals and uploads the file of a queued message, and gives the link that opens it. */
export async function uploadQueued({ id, to, file }: OutboxItem, signal: AbortSignal) {
  useSendProgress.getState().startSend(to, id, 'Загрузка файла...', file?.name);
  try {
    const bytes = await keptFile(id);
    if (!bytes) throw new UploadError(FILE_GONE, true);
    await checkUploadSize(bytes.size + TAG_BYTES);
    const { uploadBlob, uploadName, uploadMime, finish } = await sealFileForUpload(bytes);
    signal.throwIfAborted();
    const onProgress = (percent: number) => showPercent(id, percent);
    const { getUrl } = await uploadFile(uploadBlob, uploadName, uploadMime, { signal, onProgress });
    const link = finish(getUrl);
    await loadChatHistory(to);
    signal.throwIfAborted();
    useSession.getState().patchOwnMessage(id, { body: link, mediaUrl: link });
    // From now on others may have the file, and after a crash nobody could tell any more where it is.
    await flushLocalHistoryNow();
    return link;
  } finally {
    useUploads.setState(({ percent }) => ({ percent: withoutKey(percent, id) }));
  }
}

function showPercent(id: string, percent: number): void {
  useUploads.setState((uploads) => ({ percent: { ...uploads.percent, [id]: percent } }));
}
