import { type ReactNode, useCallback, useRef, useState } from 'react';
import { useFullscreen } from '../../calls/ui/fullscreen';
import { CloseButton, IconButton } from '../../kit/IconButton';
import { useEscape } from '../../kit/overlay';
import './Theatre.css';

const IDLE_MS = 2_500;

interface TheatreProps {
  label: string;
  title: string;
  closeTitle: string;
  onClose: () => void;
  /** Beside the one that lets the picture fill the screen. */
  controls: ReactNode;
  /** The picture, and what lies over it. */
  children: ReactNode;
}

/** Where all in a cabin look. What can be done steps aside after a moment, because it lies over the picture. */
export function Theatre(props: TheatreProps) {
  const { label, title, closeTitle, onClose, controls, children } = props;
  const [isFull, toggleFull] = useFullscreen(true);
  const [isAwake, followHands] = useAwake(toggleFull);
  const states = [isFull && 'full', isAwake && 'awake'].filter(Boolean).join(' ');
  return (
    <section ref={followHands} className={`theatre ${states}`} aria-label={label}>
      {children}
      <header>
        <b title={title}>{title}</b>
        <CloseButton title={closeTitle} onClick={onClose} />
      </header>
      <footer>
        {controls}
        <IconButton
          icon={isFull ? 'window' : 'fullscreen'}
          title={isFull ? 'Обычный размер' : 'Во весь экран'}
          onClick={toggleFull}
        />
      </footer>
      {isFull && <BackToNormal onBack={toggleFull} />}
    </section>
  );
}

function BackToNormal({ onBack }: { onBack: () => void }) {
  useEscape(onBack);
  return null;
}

/** Whether somebody has just moved the mouse there, or has tapped. Two presses on the picture enlarge it. */
function useAwake(onTwoPresses: () => void) {
  const [isAwake, setAwake] = useState(true);
  const timer = useRef(0);
  const follow = useCallback(
    (theatre: HTMLElement | null) => {
      if (!theatre) return;
      const life = new AbortController();
      const { signal } = life;
      const wake = () => {
        setAwake(true);
        clearTimeout(timer.current);
        timer.current = window.setTimeout(() => setAwake(false), IDLE_MS);
      };
      // A finger must not meet a button that it couldn't see, so its press counts when it is over.
      const move = ({ pointerType }: PointerEvent) => pointerType === 'mouse' && wake();
      const enlarge = ({ target }: Event) => target instanceof HTMLVideoElement && onTwoPresses();
      theatre.addEventListener('pointermove', move, { signal });
      theatre.addEventListener('click', wake, { signal });
      theatre.addEventListener('dblclick', enlarge, { signal });
      wake();
      return () => {
        clearTimeout(timer.current);
        life.abort();
      };
    },
    [onTwoPresses],
  );
  return [isAwake, follow] as const;
}
