import { type BrowserWindow, type IpcMainEvent, type IpcMainInvokeEvent, ipcMain } from 'electron';
import {
  BRIDGE_MEMBERS,
  type BridgeArguments,
  type HostHandlers,
  type SubscriptionName,
} from '../common/bridge';
import { bridgeChannel, FLUSH_DONE } from './channels';

type Asker = IpcMainEvent | IpcMainInvokeEvent;
type Handler = (...args: unknown[]) => unknown;

/**
 * Lets the page call these members. What any other page asks for is refused, because the answers
 * hold passwords and keys.
 */
export function serveBridge(handlers: Partial<HostHandlers>, isOwnPage: (url: string) => boolean) {
  for (const [name, handler] of Object.entries(handlers) as [keyof HostHandlers, Handler][]) {
    const channel = bridgeChannel(name);
    if (BRIDGE_MEMBERS[name].kind === 'message') {
      ipcMain.on(channel, (event, ...args) => {
        if (isFromOwnPage(event, isOwnPage)) handler(...args);
      });
      continue;
    }
    ipcMain.handle(channel, (event, ...args) => {
      if (!isFromOwnPage(event, isOwnPage)) throw new Error('not a page of this application');
      return handler(...args);
    });
  }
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

function isFromOwnPage({ senderFrame }: Asker, isOwnPage: (url: string) => boolean): boolean {
  return senderFrame !== null && senderFrame.parent === null && isOwnPage(senderFrame.url);
}
