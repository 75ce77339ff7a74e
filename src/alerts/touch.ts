/** What counts as the user's own deed, after which browsers allow sound and questions. */
const TOUCHES = ['pointerup', 'keydown'] as const;

/** Calls once when the user next touches the page. */
export function onNextTouch(callback: () => void): void {
  const controller = new AbortController();
  const handle = () => {
    controller.abort();
    callback();
  };
  for (const touch of TOUCHES) {
    window.addEventListener(touch, handle, { signal: controller.signal, capture: true });
  }
}
