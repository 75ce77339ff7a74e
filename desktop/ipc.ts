/*
 * Routes what pages send to the host's code. A request goes to the one handler of its channel and
 * its outcome becomes a reply, while a one-way message is emitted as an event for whoever listens.
 */
import { EventEmitter } from 'node:events';
import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent } from 'electron';
import type { HostMessage, PageMessage } from './page/messages';

type Handler = Parameters<IpcMain['handle']>[1];
type Invocation = Extract<PageMessage, { kind: 'invoke' }>;

const handlers = new Map<string, Handler>();

class Ipc extends EventEmitter implements Pick<IpcMain, 'handle'> {
  handle(channel: string, handler: Handler): void {
    if (handlers.has(channel)) throw new Error(`'${channel}' has a handler already`);
    handlers.set(channel, handler);
  }
}

export const ipcMain = new Ipc();

/** Answers a page's request exactly once. */
export async function answer(
  { id, channel, args }: Invocation,
  event: IpcMainInvokeEvent,
): Promise<HostMessage> {
  try {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    // Awaited inside the `try`, so a handler's rejected promise becomes an error reply just as a
    // thrown error does.
    return { kind: 'reply', id, value: await handler(event, ...args) };
  } catch (error) {
    return { kind: 'reply', id, error: String(error) };
  }
}

export function deliver(channel: string, event: IpcMainEvent, args: unknown[]): void {
  // The channel is the event name, so listeners get the event first and then the arguments.
  ipcMain.emit(channel, event, ...args);
}
