import { appLog } from '../../platform/log';
import { wakeFromPush } from '../connection';
import { useAppStatus } from './store';

// What page and worker say to each other is written down in public/service-worker.js.
const SCRIPT = `${import.meta.env.BASE_URL}service-worker.js`;

let registering: Promise<ServiceWorkerRegistration> | null = null;

/** Starts what hears pushes while no page is open. */
export function startPageWorker(): Promise<ServiceWorkerRegistration> {
  registering ??= register().catch((error) => {
    registering = null;
    throw error;
  });
  return registering;
}

/** A page may stay open on a phone for weeks, so it looks for a new version whenever it is shown. */
export async function watchPageVersions(): Promise<() => void> {
  const end = new AbortController();
  const { signal } = end;
  try {
    const registration = await startPageWorker();
    const tell = () => useAppStatus.getState().setWebUpdate(registration.waiting !== null);
    const follow = () => registration.installing?.addEventListener('statechange', tell, { signal });
    registration.addEventListener('updatefound', follow, { signal });
    follow();
    tell();
    document.addEventListener(
      'visibilitychange',
      () => {
        if (!document.hidden) registration.update().catch(() => {});
      },
      { signal },
    );
  } catch (error) {
    appLog.warn('app', 'no worker for the page', error);
  }
  return () => end.abort();
}

export async function takeNewVersion(): Promise<void> {
  const { waiting } = await startPageWorker();
  if (!waiting) return;
  const restart = () => location.reload();
  navigator.serviceWorker.addEventListener('controllerchange', restart, { once: true });
  waiting.postMessage('take over');
}

async function register(): Promise<ServiceWorkerRegistration> {
  const { serviceWorker } = navigator;
  const registration = await serviceWorker.register(SCRIPT, { updateViaCache: 'none' });
  // Who looks at the page needs no notice of what has woken it.
  const clear = async () => {
    if (document.hidden) return;
    for (const notice of await registration.getNotifications({ tag: 'push' })) notice.close();
  };
  serviceWorker.addEventListener('message', ({ data }) => {
    if (data !== 'push') return;
    wakeFromPush();
    void clear();
  });
  document.addEventListener('visibilitychange', clear);
  void clear();
  return registration;
}
