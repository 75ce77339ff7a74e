import { createRequire } from 'node:module';
import { join } from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { findChromium, QUIET_BROWSER_FLAGS } from '../scripts/chromium.mjs';
import { LIMIT, makeHome } from './app';
import { APP_FOLDER } from './build';

/** The screen of every phone in the tests. */
export const SCREEN = { width: 390, height: 844 };

/** The address under which the shell shows the client's page. */
const ORIGIN = 'https://localhost';
const RUNTIME = createRequire(import.meta.url).resolve(
  '@capacitor/android/capacitor/src/main/assets/native-bridge.js',
);

/** A native method gets one record and answers with one; throwing refuses. */
type Plugin = Record<string, (options: never) => unknown>;
export type Plugins = Record<string, Plugin>;

/** What the page posts to the phone. */
interface Call {
  callbackId: string;
  pluginId: string;
  methodName: string;
  options: { eventName?: string; callbackId?: string };
}

/** A phone's browser, which knows fingers only. */
export async function openPhoneBrowser(
  home: string,
  flags: readonly string[],
): Promise<BrowserContext> {
  const context = await chromium.launchPersistentContext(home, {
    executablePath: findChromium() ?? undefined,
    args: [...QUIET_BROWSER_FLAGS, ...flags],
    viewport: SCREEN,
    hasTouch: true,
    isMobile: true,
  });
  context.setDefaultTimeout(LIMIT.timeout);
  return context;
}

/**
 * A phone with the built client in its Android shell. The runtime's own script runs in the page;
 * the native side of it is here, so that it outlives the page as on a phone.
 */
export function makePhone(plugins: Plugins, flags: readonly string[] = []) {
  const home = makeHome();
  const listeners = new Map<string, Call>();
  let context: BrowserContext | undefined;
  let page: Page | undefined;

  async function answer(text: string): Promise<object> {
    const call: Call = JSON.parse(text);
    const { callbackId, pluginId, methodName, options } = call;
    const head = { callbackId, pluginId, methodName };
    if (methodName === 'addListener') listeners.set(callbackId, call);
    if (methodName === 'removeListener') listeners.delete(options.callbackId ?? '');
    if (methodName.endsWith('Listener')) return { ...head, save: true, isListening: true };
    try {
      return {
        ...head,
        success: true,
        data: await plugins[pluginId]?.[methodName]?.(options as never),
      };
    } catch (error) {
      const { message = String(error), code } = error as { message?: string; code?: string };
      return { ...head, success: false, error: { message, code } };
    }
  }

  return {
    /** Starts the application, or starts it again. */
    async start(): Promise<Page> {
      await context?.close();
      listeners.clear();
      context = await openPhoneBrowser(home, flags);
      // The household's server runs on this machine too.
      await context.grantPermissions(['local-network-access']);
      await context.exposeFunction('askPhone', answer);
      const headers = Object.entries(plugins).map(([name, plugin]) => ({
        name,
        methods: [
          ...[{ name: 'addListener' }, { name: 'removeListener' }],
          ...Object.keys(plugin).map((method) => ({ name: method, rtype: 'promise' })),
        ],
      }));
      await context.addInitScript(openNativeSide, headers);
      await context.addInitScript({ path: RUNTIME });
      await context.route(`${ORIGIN}/**`, (route) => {
        const { pathname } = new URL(route.request().url());
        return route.fulfill({ path: join(APP_FOLDER, 'dist', pathname) });
      });
      page = context.pages()[0] ?? (await context.newPage());
      await page.goto(`${ORIGIN}/index.html`);
      return page;
    },

    /** Something happens on the phone. */
    async emit(pluginId: string, eventName: string, data: object = {}): Promise<void> {
      for (const [callbackId, call] of listeners) {
        if (call.pluginId !== pluginId || call.options.eventName !== eventName) continue;
        await page?.evaluate((result) => Reflect.get(globalThis, 'Capacitor').fromNative(result), {
          callbackId,
          pluginId,
          methodName: 'addListener',
          success: true,
          save: true,
          data,
        });
      }
    },

    /** The application as it was started last. */
    page(): Page {
      if (!page) throw new Error('not started');
      return page;
    },

    stop: () => context?.close(),
  };
}

/** What a phone keeps for the client. */
export function nativePlugins() {
  const secrets = new Map<string, string>();
  const snapshots = new Map<string, object>();
  return {
    App: { minimizeApp: () => ({}) },
    SecureStorage: {
      internalGetItem: ({ prefixedKey }: { prefixedKey: string }) => ({
        data: secrets.get(prefixedKey) ?? null,
      }),
      internalSetItem({ prefixedKey, data }: { prefixedKey: string; data: string }) {
        secrets.set(prefixedKey, data);
      },
      internalRemoveItem: ({ prefixedKey }: { prefixedKey: string }) => ({
        success: secrets.delete(prefixedKey),
      }),
    },
    OmemoStore: {
      load: ({ account }: { account: string }) => ({
        ok: true,
        snapshot: snapshots.get(account) ?? null,
      }),
      save({ account, snapshot }: { account: string; snapshot: object }) {
        snapshots.set(account, snapshot);
        return { ok: true };
      },
    },
  } satisfies Plugins;
}

/** The same plugins on a phone whose system or owner allows none of it. */
export function refusing(plugins: Plugins): Plugins {
  const refuse = () => {
    throw new Error('refused');
  };
  const methodsOf = (plugin: Plugin) => Object.keys(plugin).map((name) => [name, refuse]);
  return Object.fromEntries(
    Object.entries(plugins).map(([name, plugin]) => [name, Object.fromEntries(methodsOf(plugin))]),
  );
}

/** Runs in the page before the runtime, where Android puts its end of the bridge. */
function openNativeSide(headers: object[]): void {
  Object.assign(globalThis, {
    Capacitor: { PluginHeaders: headers },
    androidBridge: {
      async postMessage(text: string) {
        const result = await Reflect.get(globalThis, 'askPhone')(text);
        if (!result.isListening) Reflect.get(globalThis, 'Capacitor').fromNative(result);
      },
    },
  });
}
