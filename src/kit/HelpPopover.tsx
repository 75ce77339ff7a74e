import { type ReactNode, type RefObject, useId, useRef, useState } from 'react';
import { SUPPORT_CHAT_URL } from '../platform/build';
import { Button } from './Button';
import { openOutside } from './open-outside';
import { useClosingPress, useEscape } from './overlay';
import './HelpPopover.css';

const WINDOW_MARGIN = 8;

interface HelpPopoverProps {
  title?: string;
  /** Offers the maker's support chat below the explanation, where it has one. */
  support?: boolean;
  children?: ReactNode;
}

/** A small "?" beside a control that opens and closes its explanation. */
export function HelpPopover({ title = 'Подробнее', support = false, children }: HelpPopoverProps) {
  const [isOpen, setOpen] = useState(false);
  const panelId = useId();
  const helpRef = useRef<HTMLSpanElement>(null);
  return (
    <span ref={helpRef} className="help">
      <button
        type="button"
        className={isOpen ? 'help-btn on' : 'help-btn'}
        title={title}
        aria-label={title}
        aria-expanded={isOpen}
        aria-controls={panelId}
        onClick={() => setOpen(!isOpen)}
      >
        ?
      </button>
      {isOpen && (
        <HelpPanel id={panelId} title={title} helpRef={helpRef} onClose={() => setOpen(false)}>
          {children}
          {support && SUPPORT_CHAT_URL && (
            <Button className="help-support" onClick={() => openOutside(SUPPORT_CHAT_URL)}>
              Поддержка в Telegram
            </Button>
          )}
        </HelpPanel>
      )}
    </span>
  );
}

interface HelpPanelProps {
  id: string;
  title: string;
  /** The button with its panel. */
  helpRef: RefObject<HTMLElement | null>;
  onClose: () => void;
  children: ReactNode;
}

function HelpPanel({ id, title, helpRef, onClose, children }: HelpPanelProps) {
  useEscape(onClose);
  useClosingPress(helpRef, onClose);
  return (
    <section ref={keepInWindow} id={id} className="help-panel" aria-label={title}>
      {children}
    </section>
  );
}

/**
 * The panel hangs centred below its button; near an edge of the window, or of the box that would cut it
 * off, it moves sideways or to the top.
 */
function keepInWindow(panel: HTMLElement | null) {
  if (!panel) return;
  const { clientHeight } = document.documentElement;
  const box = boxAround(panel);
  const leftEdge = box.getBoundingClientRect().left;
  const rightEdge = leftEdge + box.clientWidth;
  panel.style.maxWidth = `${box.clientWidth - 2 * WINDOW_MARGIN}px`;
  const { left, right, bottom, height } = panel.getBoundingClientRect();
  const overRight = Math.max(0, right + WINDOW_MARGIN - rightEdge);
  const shift = Math.max(-overRight, leftEdge + WINDOW_MARGIN - left);
  if (shift) panel.style.marginInlineStart = `${shift}px`;
  const buttonTop = panel.parentElement?.getBoundingClientRect().top ?? 0;
  if (bottom + WINDOW_MARGIN > clientHeight && buttonTop > height) panel.classList.add('above');
}

function boxAround(element: HTMLElement): HTMLElement {
  const box = element.parentElement;
  if (!box) return element;
  return getComputedStyle(box).overflowX === 'visible' ? boxAround(box) : box;
}
