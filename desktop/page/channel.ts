import type { Crossing } from './membrane';

/** The parts of a page that both worlds share. Only the border between them uses it. */
declare const document: EventTarget;
/** The event name that both worlds know and the page can't guess; the host puts it in. */
declare const WORLD_CHANNEL: string;

/**
 * Events on the document reach listeners of both worlds, and what they carry arrives as a copy.
 * The page may replace any of the functions used here later on, so they are taken now.
 */
export function openChannel(from: string, to: string) {
  const { CustomEvent } = globalThis;
  const dispatch = document.dispatchEvent.bind(document);
  return {
    send(crossing: Crossing): void {
      dispatch(new CustomEvent(WORLD_CHANNEL + to, { detail: crossing }));
    },
    listen(receive: (crossing: Crossing) => void): void {
      document.addEventListener(WORLD_CHANNEL + from, (event) => {
        receive((event as CustomEvent<Crossing>).detail);
      });
    },
  };
}
