import type { NotifyRequest } from '../common/bridge';

type ClickListener = (click: { peerJid: string }) => void;

/** A browser's own notifications. They are shown only when the user has allowed them before. */
export function createNotices() {
  const shown = new Map<string, { close(): unknown }>();
  const listeners = new Set<ClickListener>();
  const tellOfClick = (peerJid: string) => {
    if (peerJid) for (const tell of listeners) tell({ peerJid });
  };
  // From public/service-worker.js.
  navigator.serviceWorker?.addEventListener('message', ({ data }) => {
    if (typeof data?.pressed === 'string') tellOfClick(data.pressed);
  });

  return {
    async notifyShow({ title, body, peerJid = '' }: NotifyRequest) {
      if (typeof Notification === 'undefined' || Notification.permission !== 'granted') {
        return { ok: false };
      }
      // Closed later, it would take the new one of the same tag along.
      await shown.get(peerJid)?.close();
      // The tag lets several tabs show the same chat only once. The page plays its own sounds.
      const notice = createNotice(title, { body, tag: peerJid, silent: true });
      if (!notice) {
        const phoneNotice = await showByWorker(title, body, peerJid);
        if (phoneNotice) shown.set(peerJid, phoneNotice);
        return { ok: phoneNotice !== null };
      }
      shown.set(peerJid, notice);
      notice.onclick = () => {
        notice.close();
        // First, because whatever the window shows when it comes forward counts as read.
        tellOfClick(peerJid);
        window.focus();
      };
      return { ok: true };
    },

    async notifyClose(peerJid: string) {
      shown.get(peerJid)?.close();
      shown.delete(peerJid);
      return { ok: true };
    },

    onNotifyClick(listener: ClickListener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

/** null in the browsers of phones, where a page may show none. */
function createNotice(title: string, options: NotificationOptions): Notification | null {
  try {
    return new Notification(title, options);
  } catch {
    return null;
  }
}

/** What a phone's browser shows comes from the worker of an installed page; null without one. */
async function showByWorker(title: string, body: string, peerJid: string) {
  const registration = await navigator.serviceWorker?.getRegistration();
  if (!registration) return null;
  const tag = peerJid || 'page';
  await registration.showNotification(title, { body, tag, data: peerJid });
  return {
    async close() {
      for (const notice of await registration.getNotifications({ tag })) notice.close();
    },
  };
}
