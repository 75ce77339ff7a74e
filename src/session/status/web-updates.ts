import { isWeb } from '../../platform/detect';

/** Only a page that can be installed has a worker of its own. It also brings the page's versions. */
const loadPageWorker = () => import('./page-worker');

export async function initWebServiceWorker(): Promise<void> {
  if (isWeb()) await (await loadPageWorker()).startPageWorker();
}

/** Says in the status when a new version of the page waits, until the returned function is called. */
export function watchWebUpdates(): () => void {
  if (!isWeb()) return () => {};
  const watching = loadPageWorker().then(({ watchPageVersions }) => watchPageVersions());
  return () => void watching.then((stop) => stop());
}

/** The page starts anew, in its new version. */
export function applyWebUpdate(): void {
  if (isWeb()) void loadPageWorker().then(({ takeNewVersion }) => takeNewVersion());
}
