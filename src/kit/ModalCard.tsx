import { type KeyboardEvent, type ReactNode, useRef } from 'react';
import { createPortal } from 'react-dom';
import { findFocusable, nextEnabledIndex } from './menu-keys';
import { useBorrowedFocus, useEscape } from './overlay';
import './ModalCard.css';

interface ModalCardProps {
  /** Names the dialog for assistive technology. */
  label: string;
  className?: string;
  /** Without it the dialog stays until its question is answered. */
  onClose?: () => void;
  /** A press beside it would cost too much. */
  ignoresPressBeside?: boolean;
  children: ReactNode;
}

/**
 * A dialog over the whole page. It closes on Escape, Back and a press beside it. The focus goes to
 * the child marked `data-first-focus`, else to the first that takes it, and returns at the end.
 */
export function ModalCard(props: ModalCardProps) {
  const { label, className, onClose, ignoresPressBeside = false, children } = props;
  const cardRef = useRef<HTMLDivElement>(null);
  useEscape(() => onClose?.());
  useBorrowedFocus(cardRef, focusFirst);
  return createPortal(
    <div className="modal">
      <button
        type="button"
        tabIndex={-1}
        className="modal-backdrop"
        aria-label="Закрыть"
        disabled={!onClose || ignoresPressBeside}
        onClick={onClose}
      />
      <div
        ref={cardRef}
        className={className ? `modal-card ${className}` : 'modal-card'}
        role="dialog"
        aria-modal="true"
        aria-label={label}
        onKeyDown={keepFocusInside}
      >
        {children}
      </div>
    </div>,
    document.body,
  );
}

function focusFirst(card: HTMLElement) {
  const first = card.querySelector<HTMLElement>('[data-first-focus]') ?? findFocusable(card)[0];
  first?.focus();
  if (first instanceof HTMLInputElement) first.select();
  // A long text is added to more often than replaced.
  if (first instanceof HTMLTextAreaElement)
    first.setSelectionRange(first.value.length, first.value.length);
}

function keepFocusInside(event: KeyboardEvent<HTMLElement>) {
  // A dialog that this one has opened has moved the focus already.
  if (event.key !== 'Tab' || event.defaultPrevented) return;
  event.preventDefault();
  const stops = findFocusable(event.currentTarget);
  const enabled = stops.map(() => true);
  const current = stops.indexOf(document.activeElement as HTMLElement);
  stops[nextEnabledIndex(enabled, current, event.shiftKey ? 'ArrowUp' : 'ArrowDown')]?.focus();
}
