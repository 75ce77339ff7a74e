import { useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useBorrowedFocus, useEscape } from '../../kit/overlay';
import { askFirst, dismissQuestion } from '../../kit/question';
import { endLinkSession } from '../link';
import { LinkSessionPanel } from './LinkSessionPanel';
import './LinkSessionHost.css';

/** The session's place over the whole page. A call that rings, and what the page says, lie above it. */
export function LinkSessionHost() {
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
