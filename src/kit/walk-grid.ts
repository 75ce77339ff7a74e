import type { KeyboardEvent } from 'react';

/** Lets the arrow keys go through an element's buttons as they are laid out. */
export function walkGrid(event: KeyboardEvent<HTMLElement>): void {
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('button')];
  const next = neighbour(buttons, document.activeElement as HTMLElement, event.key);
  if (!next) return;
  event.preventDefault();
  next.focus();
}

function neighbour(buttons: HTMLElement[], from: HTMLElement, key: string) {
  const current = buttons.indexOf(from);
  if (current < 0) return undefined;
  switch (key) {
    case 'ArrowLeft':
      return buttons[current - 1];
    case 'ArrowRight':
      return buttons[current + 1];
    case 'ArrowUp':
      return nearest(from, buttons.slice(0, current).toReversed());
    case 'ArrowDown':
      return nearest(from, buttons.slice(current + 1));
    default:
      return undefined;
  }
}

/** The button of the next line that stands closest; the lines come in order. */
function nearest(from: HTMLElement, others: readonly HTMLElement[]) {
  const { left, top } = from.getBoundingClientRect();
  const topOf = (button: HTMLElement) => button.getBoundingClientRect().top;
  const first = others.find((button) => Math.abs(topOf(button) - top) > 1);
  const line = others.filter((button) => first && Math.abs(topOf(button) - topOf(first)) <= 1);
  const distance = (button: HTMLElement) => Math.abs(button.getBoundingClientRect().left - left);
  return line.toSorted((a, b) => distance(a) - distance(b))[0];
}
