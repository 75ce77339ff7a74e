/** Aborts work that hears nothing for so long, however long it takes as a whole. */
export function watchSilence(limitMs: number, outer?: AbortSignal) {
  const controller = new AbortController();
  const giveUp = () =>
    controller.abort(new DOMException(`nothing came for ${limitMs / 1000} s`, 'TimeoutError'));
  let timer = setTimeout(giveUp, limitMs);
  return {
    signal: outer ? AbortSignal.any([outer, controller.signal]) : controller.signal,
    heard(): void {
      clearTimeout(timer);
      timer = setTimeout(giveUp, limitMs);
    },
    stop: () => clearTimeout(timer),
  };
}
