/*
 * Checks which members the merged bridge takes from a host and which from the page, then how
 * browser notices replace one another and close. The merged bridge is state of the imported
 * module: `installSubstitutes` rebuilds it and `getBridge` hands it back, so the two notice tests
 * run on the hostless bridge that the test before them has installed. Shown notices and click
 * listeners outlive a test too, because they are kept from the loading of that module on.
 */
import { expect, it, vi } from 'vitest';
import { getBridge, getHostBridge, installSubstitutes } from './bridge';

function setHost(host?: Record<string, unknown>) {
  Object.assign(globalThis, { ruredazidar: host });
}

// `toBe` asks for identity, which holds because this host lacks the history steps: with all four,
// `withHistorySteps` would make a copy even on Windows.
it('takes the Windows host as it is and nothing beside it', () => {
  const host = Object.freeze({ platform: 'win32', saveFile: vi.fn() });
  setHost(host);
  installSubstitutes({ saveFile: vi.fn(), netFetch: vi.fn() });
  expect(getBridge()).toBe(host);
});

it('adds the page’s own members to a frozen host on another system', async () => {
  const host = Object.freeze({ platform: 'linux', saveFile: vi.fn(), logPath: async () => '/log' });
  setHost(host);
  const saveFile = vi.fn();
  installSubstitutes({ saveFile });
  expect(getBridge()).toMatchObject({ platform: 'linux', saveFile });
  expect(await getBridge().logPath?.()).toBe('/log');
});

it('serves a plain browser without a host', async () => {
  setHost(undefined);
  installSubstitutes({});
  // Another test of this browser may have allowed them.
  vi.stubGlobal('Notification', { permission: 'denied' });
  expect(getHostBridge()).toBeNull();
  expect(getBridge().platform).toBe('web');
  expect(await getBridge().notifyShow?.({ title: 'Мама', body: 'Привет' })).toEqual({ ok: false });
  expect(getBridge().onAppFlush).toBeUndefined();
});

it('leads from a browser’s notification to its chat, which has one at a time', async () => {
  const log: string[] = [];
  class Notice {
    static permission = 'granted';
    onclick = () => {};
    constructor(
      title: string,
      readonly options: NotificationOptions,
    ) {
      log.push(`${title}: ${options.body}`);
      shown.push(this);
    }
    close = () => log.push(`closed ${this.options.body}`);
  }
  const shown: Notice[] = [];
  vi.stubGlobal('Notification', Notice);
  const { notifyShow, notifyClose, onNotifyClick } = getBridge();
  onNotifyClick?.(({ peerJid }) => log.push(`open ${peerJid}`));
  const peerJid = 'mama@household.test';
  await notifyShow?.({ title: 'Мама', body: 'Привет', peerJid });
  await notifyShow?.({ title: 'Мама', body: 'Ау', peerJid });
  shown[1]?.onclick();
  expect(log.splice(0)).toEqual([
    ...['Мама: Привет', 'closed Привет', 'Мама: Ау', 'closed Ау', `open ${peerJid}`],
  ]);
  // The pressed notice is still remembered, so this call closes it a second time before it shows
  // its own. Hence only the last entry is compared.
  await notifyShow?.({ title: 'Мама', body: 'Ты где?', peerJid });
  await notifyClose?.(peerJid);
  expect(log.at(-1)).toBe('closed Ты где?');
  vi.unstubAllGlobals();
});

it('shows the newer notice of a chat also where only a worker may, and closing takes a moment', async () => {
  const visible = new Map<string, string>();
  const registration = {
    async showNotification(_title: string, { tag = '', body = '' }: NotificationOptions) {
      visible.set(tag, body);
    },
    async getNotifications({ tag = '' }) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      // A browser knows a notice by its tag alone.
      return [{ close: () => visible.delete(tag) }];
    },
  };
  const onPhone = { getRegistration: async () => registration };
  vi.spyOn(navigator, 'serviceWorker', 'get').mockReturnValue(onPhone as never);
  // A plain object can't be constructed: `new Notification` throws, and the notice goes through
  // the worker's registration instead.
  vi.stubGlobal('Notification', { permission: 'granted' });
  const peerJid = 'papa@household.test';
  for (const body of ['Привет', 'Ау']) {
    await getBridge().notifyShow?.({ title: 'Папа', body, peerJid });
  }
  // Longer than the 20 ms of `getNotifications`: had `notifyShow` not awaited the first notice's
  // close, that close would by now have removed the second, which has the same tag.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([...visible]).toEqual([[peerJid, 'Ау']]);
  await getBridge().notifyClose?.(peerJid);
  // `notifyClose` answers without waiting for the close, so the notice may still be there for a
  // moment.
  await vi.waitFor(() => expect([...visible]).toEqual([]));
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});
