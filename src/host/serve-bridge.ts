import {
  type BrowserWindow,
  type IpcMainEvent,
  type IpcMainInvokeEvent,
  ipcMain,
  type WebContents,
  type WebFrameMain,
  webContents,
} from 'electron';
import {
  BRIDGE_MEMBERS,
  type BridgeArguments,
  type HostHandlers,
  type SubscriptionName,
} from '../common/bridge';
import { bridgeChannel, FLUSH_DONE } from './channels';

/** For each window the page that it shows now. */
const pages = new WeakMap<WebContents, AbortController>();
const windowsOfPages = new WeakMap<AbortSignal, WebContents>();

type Asker = IpcMainEvent | IpcMainInvokeEvent;
type Handler = (...args: unknown[]) => unknown;

/** Handlers whose work belongs to the page that asked for it: `page` is aborted when it goes. */
export type PageHandlers<Names extends keyof HostHandlers = keyof HostHandlers> = {
  [Name in Names]: (page: AbortSignal, ...args: unknown[]) => ReturnType<HostHandlers[Name]>;
};

/**
 * Lets the page call these members. What any other page asks for is refused, because the answers
 * hold passwords and keys.
 */
export function serveBridge(handlers: Partial<HostHandlers>, isOwnPage: (url: string) => boolean) {
  for (const [name, handler] of Object.entries(handlers) as [keyof HostHandlers, Handler][]) {
    serve(name, (_event, ...args) => handler(...args), isOwnPage);
  }
}

/** The same for members that hold something open for their page. */
export function servePages(handlers: Partial<PageHandlers>, isOwnPage: (url: string) => boolean) {
  for (const [name, handler] of Object.entries(handlers) as [keyof HostHandlers, Handler][]) {
    serve(name, ({ sender }, ...args) => handler(pageIn(sender), ...args), isOwnPage);
  }
}

/** The page that a frame belongs to, as handlers know it. */
export function pageOfFrame(frame: WebFrameMain | null): AbortSignal | null {
  const contents = frame && webContents.fromFrame(frame);
  return contents ? pageIn(contents) : null;
}

/** Calls back whenever a page says that it has written everything. */
export function onFlushDone(callback: () => void, isOwnPage: (url: string) => boolean): void {
  ipcMain.on(FLUSH_DONE, (event) => {
    if (isFromOwnPage(event, isOwnPage)) callback();
  });
}

/** Tells the subscribers in a window's page. */
export function sendEvent<Name extends SubscriptionName>(
  window: BrowserWindow,
  name: Name,
  ...args: BridgeArguments<Name>
): void {
  if (!window.isDestroyed()) window.webContents.send(bridgeChannel(name), ...args);
}

/** Tells the one page that has asked for it, as long as it is there. */
export function tellPage<Name extends SubscriptionName>(
  page: AbortSignal,
  name: Name,
  ...args: BridgeArguments<Name>
): void {
  if (!page.aborted) windowsOfPages.get(page)?.send(bridgeChannel(name), ...args);
}

function serve(
  name: keyof HostHandlers,
  handler: (event: Asker, ...args: unknown[]) => unknown,
  isOwnPage: (url: string) => boolean,
): void {
  const channel = bridgeChannel(name);
  if (BRIDGE_MEMBERS[name].kind === 'message') {
    ipcMain.on(channel, (event, ...args) => {
      if (isFromOwnPage(event, isOwnPage)) handler(event, ...args);
    });
    return;
  }
  ipcMain.handle(channel, (event, ...args) => {
    if (!isFromOwnPage(event, isOwnPage)) throw new Error('not a page of this application');
    return handler(event, ...args);
  });
}

function pageIn(contents: WebContents): AbortSignal {
  const known = pages.get(contents);
  if (known) return known.signal;
  const openPage = () => {
    const page = new AbortController();
    pages.set(contents, page);
    windowsOfPages.set(page.signal, contents);
    return page.signal;
  };
  const first = openPage();
  const turnPage = () => {
    pages.get(contents)?.abort();
    openPage();
  };
  contents.on('did-navigate', turnPage);
  contents.on('render-process-gone', turnPage);
  contents.on('destroyed', turnPage);
  return first;
}

function isFromOwnPage({ senderFrame }: Asker, isOwnPage: (url: string) => boolean): boolean {
  return senderFrame !== null && senderFrame.parent === null && isOwnPage(senderFrame.url);
}
