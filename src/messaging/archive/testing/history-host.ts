// For tests only.
import { installSubstitutes } from '../../../bridge/bridge';
import type { ChatMessage } from '../../../chats/types';

/**
 * A host that keeps message lists as text, as a disk does, and fails on demand. The desktop's hands
 * out single chats too.
 */
export function installHistoryHost({ isDesktop = false } = {}) {
  const host = {
    /** By account and chat. */
    files: new Map<string, string>(),
    writes: 0,
    isFull: false,
    isHeld: false,
    chat(account: string, chatKey: string): ChatMessage[] {
      return JSON.parse(host.files.get(`${account} ${chatKey}`) ?? '[]');
    },
  };
  const singleChats = {
    async historyKeys(account: string) {
      const names = [...host.files.keys()].filter((name) => name.startsWith(`${account} `));
      return { ok: true as const, chatKeys: names.map((name) => name.slice(account.length + 1)) };
    },
    async historyGet(account: string, chatKey: string) {
      if (host.isHeld) throw new Error('file held');
      return host.chat(account, chatKey);
    },
  };
  installSubstitutes({
    ...(isDesktop && singleChats),
    async historyGetAll(account) {
      const stored = [...host.files].filter(([name]) => name.startsWith(`${account} `));
      const chats = stored.map(([name, text]) => [
        name.slice(account.length + 1),
        JSON.parse(text),
      ]);
      return { ok: true, chats: Object.fromEntries(chats) };
    },
    async historyPut(account, chatKey, messages) {
      if (host.isFull) return { ok: false, error: 'disk full' };
      host.writes += 1;
      host.files.set(`${account} ${chatKey}`, JSON.stringify(messages));
      return { ok: true };
    },
    async historyDelete(account, chatKey) {
      if (host.isHeld) return { ok: false, error: 'file held' };
      host.files.delete(`${account} ${chatKey}`);
      return { ok: true };
    },
  });
  return host;
}
