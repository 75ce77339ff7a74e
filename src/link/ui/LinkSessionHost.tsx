import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useBorrowedFocus, useEscape } from '../../kit/overlay';
import { askFirst, dismissQuestion } from '../../kit/question';
import { detectPlatform } from '../../platform/detect';
import { endLinkSession } from '../link';
import { LinkSessionPanel } from './LinkSessionPanel';
import { openLinkWindow } from './link-window';
import './LinkSessionHost.css';

/** The session's place: a window of its own on a computer, and the whole page elsewhere. */
export function LinkSessionHost({ title }: { title: string }) {
  const [place, setPlace] = useState<HTMLElement | 'page' | null>(null);
  // A window keeps the title with which it was opened.
  const titleRef = useRef(title);
  useLayoutEffect(() => {
    const end = () => void endLinkSession();
    const own = detectPlatform() === 'desktop' ? openLinkWindow(titleRef.current, end) : null;
    setPlace(own?.root ?? 'page');
    return () => own?.close();
  }, []);
  if (place === 'page') return <LinkOverlay />;
  return place && createPortal(<LinkSessionPanel />, place);
}

/** A call that rings, and what the page says, lie above it. */
function LinkOverlay() {
  const layerRef = useRef<HTMLDivElement>(null);
  useBorrowedFocus(layerRef, (layer) => layer.focus());
  // Back is pressed out of habit, and whoever came by PIN would have to type it again.
  useEscape(() => {
    void askFirst('Завершить сеанс?', 'Завершить').then((isSure) => {
      if (isSure) void endLinkSession();
    });
  });
  useEffect(() => dismissQuestion, []);
  return createPortal(
    <div ref={layerRef} className="link-overlay" tabIndex={-1}>
      <LinkSessionPanel />
    </div>,
    document.body,
  );
}
