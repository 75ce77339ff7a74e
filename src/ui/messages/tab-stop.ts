/**
 * Makes the list one stop of the Tab key, however many links and buttons its messages have. Those
 * of a row take part while the focus is in that row.
 */
export function keepOneTabStop(content: HTMLElement): () => void {
  const controller = new AbortController();
  const { signal } = controller;
  let passed: readonly Element[] = [];

  function passRows(event: KeyboardEvent): void {
    if (event.key !== 'Tab' || event.defaultPrevented) return;
    passed = [...content.children].filter((row) => !row.contains(document.activeElement));
    for (const row of passed) row.toggleAttribute('inert', true);
    // The browser looks for the next stop as soon as this has returned.
    setTimeout(restore);
  }

  function restore(): void {
    for (const row of passed) row.toggleAttribute('inert', false);
    passed = [];
  }

  // A busy page may hear of the next key before its timers.
  document.addEventListener('keydown', restore, { signal, capture: true });
  document.addEventListener('keydown', passRows, { signal });
  return () => {
    controller.abort();
    restore();
  };
}
