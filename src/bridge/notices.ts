import type { NotifyRequest } from '../common/bridge';

type ClickListener = (click: { peerJid: string }) => void;

/** A browser's own notifications. They are shown only when the user has allowed them before. */
export function createNotices() {
  const shown = new Map<string, Notification>();
  const listeners = new Set<ClickListener>();

  return {
    async notifyShow({ title, body, peerJid = '' }: NotifyRequest) {
      if (typeof Notification === 'undefined' || Notification.permission !== 'granted') {
        return { ok: false };
      }
      shown.get(peerJid)?.close();
      // The tag lets several tabs show the same chat only once. The page plays its own sounds.
      const notice = new Notification(title, { body, tag: peerJid, silent: true });
      shown.set(peerJid, notice);
      notice.onclick = () => {
        notice.close();
        // First, because whatever the window shows when it comes forward counts as read.
        if (peerJid) for (const tell of listeners) tell({ peerJid });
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
