import { appLog } from '../platform/log';

/** Answers at once whether it took the press. */
type BackHandler = () => boolean;

const handlers: BackHandler[] = [];

/** Joins the handlers of the phone's Back; the newest is asked first. Returns the way out. */
export function registerBackHandler(handler: BackHandler): () => void {
  // Wrapped, so that each registration leaves alone, also when two share a function.
  const entry = () => handler();
  handlers.push(entry);
  return () => {
    const at = handlers.indexOf(entry);
    if (at >= 0) handlers.splice(at, 1);
  };
}

/** Offers one press of Back to the handlers; true when one of them took it. */
export function offerBack(): boolean {
  return handlers.toReversed().some((handler) => {
    try {
      return handler();
    } catch (error) {
      appLog.warn('app', 'back handler failed', error);
      return false;
    }
  });
}
