import type { CSSProperties } from 'react';
import { useDownloads } from '../../messaging/files/downloads';
import { useUploads } from '../../messaging/sending/uploads';

interface TransferProgressProps {
  messageId: string;
  /** Also shows how much of the file has arrived from there. */
  url?: string;
}

/** How much of a file has left this device, or come to it, as long as it is on its way. */
export function TransferProgress({ messageId, url = '' }: TransferProgressProps) {
  const uploaded = useUploads((uploads) => uploads.percent[messageId]);
  const downloaded = useDownloads((downloads) => downloads.percent[url]);
  const percent = uploaded ?? downloaded;
  if (percent === undefined) return null;
  return (
    <div
      className="progress-ring"
      role="progressbar"
      aria-label={uploaded === undefined ? 'Скачивание файла' : 'Отправка файла'}
      aria-valuenow={percent}
      style={{ '--done': `${percent}%` } as CSSProperties}
    >
      {percent}%
    </div>
  );
}
