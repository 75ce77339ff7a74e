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

/** Lets the user write where that was not what they pressed for. */
export function returnToComposer(): void {
  if (!opensKeyboard()) requestComposerFocus();
}

/** A phone answers the focus with its keyboard, which covers half of the messages. */
export function opensKeyboard(): boolean {
  return matchMedia('(pointer: coarse)').matches;
}

/** For whatever closes and leaves the focus nowhere. */
export function focusComposerWhenFree(): void {
  // What closes may still give the focus back itself.
  setTimeout(() => {
    if (document.activeElement === document.body) returnToComposer();
  });
}
