import type { CSSProperties } from 'react';
import { useUploads } from '../../messaging/sending/uploads';

/** How much of an own file has left this device, as long as it is on its way. */
export function UploadProgress({ messageId }: { messageId: string }) {
  const percent = useUploads((uploads) => uploads.percent[messageId]);
  if (percent === undefined) return null;
  return (
    <div
      className="progress-ring"
      role="progressbar"
      aria-label="Отправка файла"
      aria-valuenow={percent}
      style={{ '--done': `${percent}%` } as CSSProperties}
    >
      {percent}%
    </div>
  );
}
