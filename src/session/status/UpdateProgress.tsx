/*
 * Draws the progress of an update download as a native bar.
 */
import './UpdateProgress.css';

export function UpdateProgress({ percent = 0 }: { percent?: number }) {
  const label = 'Загрузка обновления';
  return <progress className="update-progress" max={100} value={percent} aria-label={label} />;
}
