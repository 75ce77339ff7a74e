const LETTERS = 100;
const PERCENTILE = 0.95;

/** What all but the slowest letters cost until they are painted, each at the beginning of a frame. */
export async function typeInto(open: () => () => void): Promise<number> {
  const close = open();
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  const field = document.querySelector('textarea');
  const timesMs: number[] = [];
  for (let letter = 0; letter < LETTERS; letter++) {
    field?.focus();
    timesMs.push(await typeLetter());
  }
  close();
  timesMs.sort((a, b) => a - b);
  return timesMs[Math.floor(LETTERS * PERCENTILE)] ?? Number.NaN;
}

function typeLetter(): Promise<number> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => {
      const startedAt = performance.now();
      document.activeElement?.dispatchEvent(
        new KeyboardEvent('keydown', { key: 'а', bubbles: true, cancelable: true }),
      );
      document.execCommand('insertText', false, 'а');
      // Its message arrives as soon as the frame has been painted.
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => resolve(performance.now() - startedAt);
      port2.postMessage(null);
    });
  });
}
