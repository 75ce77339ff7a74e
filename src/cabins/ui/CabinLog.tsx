import { useState } from 'react';
import { CloseButton } from '../../kit/IconButton';
import { useEscape } from '../../kit/overlay';
import { appLog, type LogEntry } from '../../platform/log';

const CATEGORIES = ['room', 'music', 'call', 'webrtc'];
const LEVELS = ['warn', 'error'];
const MOST_LINES = 80;

/** What has happened to the cabin's talk until the journal was opened, for whoever helps. */
export function CabinLog({ onClose }: { onClose: () => void }) {
  const [lines] = useState(readLines);
  useEscape(onClose);
  return (
    <section className="cabin-panel" aria-label="Журнал">
      <header>
        <b>Журнал</b>
        <CloseButton title="Закрыть журнал" onClick={onClose} />
      </header>
      <pre>{lines.join('\n') || 'Журнал пуст. Ошибки каюты появятся здесь.'}</pre>
    </section>
  );
}

function readLines(): string[] {
  return appLog.getBuffer().filter(isOfCabin).slice(-MOST_LINES).map(lineOf);
}

function isOfCabin({ cat, level }: LogEntry): boolean {
  return CATEGORIES.includes(cat) || LEVELS.includes(level);
}

function lineOf({ ts, level, msg }: LogEntry): string {
  return `${ts.slice(11, 19)} ${level} ${msg}`;
}
