import { askFirst } from '../../kit/question';

/** Asks the composer to take the focus, wherever it is now. */
export function requestComposerFocus(): void {
  window.focus();
  window.dispatchEvent(new Event('composer:focus-request'));
}

/** Asks a question that has to be answered first, and lets the user go on writing afterwards. */
export async function confirmAndRefocus(text: string, action = 'Удалить'): Promise<boolean> {
  const answer = await askFirst(text, action);
  requestComposerFocus();
  return answer;
}

/** Lets the user go on writing after a look elsewhere. A phone would open its keyboard for that. */
export function returnToComposer(): void {
  if (!matchMedia('(pointer: coarse)').matches) requestComposerFocus();
}

/** For whatever closes and leaves the focus nowhere. */
export function focusComposerWhenFree(): void {
  // What closes may still give the focus back itself.
  setTimeout(() => {
    if (document.activeElement === document.body) returnToComposer();
  });
}
