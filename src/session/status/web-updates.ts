// No build installs itself as a web page yet. Who asks for a new version of the page, or waits for
// one, gets the answer here and needs no test of its own.

interface WebUpdateCheck {
  ok: boolean;
  available: boolean;
  error?: string;
}

/** @public */
export async function checkWebUpdate(): Promise<WebUpdateCheck> {
  return { ok: false, available: false, error: 'не веб' };
}

/** @public */
export function initWebServiceWorker(): void {}

export function watchWebUpdates(): () => void {
  return () => {};
}

export function applyWebUpdate(): void {}

/** @public */
export function hasWebUpdate(): boolean {
  return false;
}

/** @public */
export function onWebUpdate(_listener: () => void): () => void {
  return () => {};
}
