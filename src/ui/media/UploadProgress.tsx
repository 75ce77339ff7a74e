import { useUploads } from '../../messaging/sending/uploads';

/** How much of an own file has left this device, as long as it is on its way. */
export function UploadProgress({ messageId }: { messageId: string }) {
  const percent = useUploads((uploads) => uploads.percent[messageId]);
  return percent === undefined ? null : <ProgressRing percent={percent} label="Отправка файла" />;
}

export function ProgressRing({ percent, label }: { percent: number; label: string }) {
  return (
    <div
      className="progress-ring"
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent}
      style={{ '--done': `${percent}%` } as React.CSSProperties}
    >
      {percent}%
    </div>
  );
}
