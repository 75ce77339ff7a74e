import { useEffect, useState } from 'react';
import { onNewestChatsLoaded } from '../../messaging/archive/history';
import { BootSplash } from '../../visuals/title/BootSplash';
import './BootCover.css';

const BOOT_COVER_MIN_MS = 3000;
const BOOT_COVER_MAX_MS = 8000;
/** As long as the style sheet lets it fade. */
const FADE_MS = 400;

/** Lies over the shell until the newest chats are there, so that the list doesn't build up in view. */
export function BootCover() {
  const [phase, setPhase] = useState<'shown' | 'leaving' | 'gone'>('shown');
  useEffect(() => {
    const waitsFor = new Set(['time', 'history']);
    // What has gone already must not come back to leave again.
    const leave = () => setPhase((now) => (now === 'shown' ? 'leaving' : now));
    const settle = (what: string) => {
      waitsFor.delete(what);
      if (waitsFor.size === 0) leave();
    };
    const timers = [
      setTimeout(settle, BOOT_COVER_MIN_MS, 'time'),
      setTimeout(leave, BOOT_COVER_MAX_MS),
    ];
    const stop = onNewestChatsLoaded(() => settle('history'));
    return () => {
      timers.forEach(clearTimeout);
      stop();
    };
  }, []);
  // A window that starts hidden never fades, so the end of the transition would not be heard.
  useEffect(() => {
    if (phase !== 'leaving') return;
    const timer = setTimeout(setPhase, FADE_MS, 'gone');
    return () => clearTimeout(timer);
  }, [phase]);
  if (phase === 'gone') return null;
  return (
    <div className={`boot-cover ${phase}`}>
      <BootSplash status="Загрузка…" />
    </div>
  );
}
