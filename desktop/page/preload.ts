import type { ContextBridge, IpcRenderer } from 'electron';
import { fromText, toText } from '../wire';
import { openChannel } from './channel';
import { createMembrane } from './membrane';
import {
  DISPLAY_REQUEST,
  HOST_BINDING,
  HOST_LISTENER,
  type HostMessage,
  type PageMessage,
} from './messages';

// What a preload script gets when it imports "electron". It runs in a script world of its own,
// before the page's first script, and the page can't reach anything in it.

interface NavigateEvent extends Event {
  destination: { url: string; sameDocument: boolean };
  downloadRequest: string | null;
}

interface PreloadWorld extends EventTarget {
  document: { hasFocus(): boolean } & EventTarget;
  navigation: EventTarget;
  process: { platform: string };
  [HOST_BINDING](text: string): void;
  [HOST_LISTENER](part: string, isLast: boolean): void;
}

type Listener = Parameters<IpcRenderer['on']>[1];
type Reply = Extract<HostMessage, { kind: 'reply' }>;

const world = globalThis as unknown as PreloadWorld;
// The client takes its desktop road only on Windows, and this runtime is there to run that road.
world.process = { platform: 'win32' };

const listeners = new Map<string, Listener[]>();
const waiting = new Map<number, (reply: Reply) => void>();
let lastId = 0;

export const ipcRenderer: Pick<IpcRenderer, 'invoke' | 'send' | 'on'> = {
  invoke(channel, ...args) {
    return new Promise((resolve, reject) => {
      const id = ++lastId;
      waiting.set(id, ({ error, value }) => {
        if (error === undefined) resolve(value);
        else reject(new Error(`Error invoking remote method '${channel}': ${error}`));
      });
      tellHost({ kind: 'invoke', id, channel, args });
    });
  },
  send: (channel, ...args) => tellHost({ kind: 'send', channel, args }),
  on(channel, listener) {
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    return ipcRenderer as IpcRenderer;
  },
};

const channel = openChannel('-preload', '-page');
const membrane = createMembrane(channel.send);
channel.listen(membrane.receive);

export const contextBridge: Pick<ContextBridge, 'exposeInMainWorld'> = {
  exposeInMainWorld(name, api) {
    channel.send({ kind: 'expose', name, value: membrane.pack(api) });
  },
};

channel.send({
  kind: 'capture',
  ask: membrane.pack((wanted: unknown) => ipcRenderer.invoke(DISPLAY_REQUEST, wanted)),
});

let arrived: string[] = [];
world[HOST_LISTENER] = (part, isLast) => {
  arrived.push(part);
  if (!isLast) return;
  const message = fromText(arrived.join('')) as HostMessage;
  arrived = [];
  if (message.kind === 'reply') {
    waiting.get(message.id)?.(message);
    waiting.delete(message.id);
    return;
  }
  const event = { sender: ipcRenderer } as Parameters<Listener>[0];
  for (const listener of listeners.get(message.channel) ?? []) listener(event, ...message.args);
};

// Chromium asks before it closes a page that wants to stay; so the host gets to decide.
world.addEventListener('beforeunload', (event) => event.preventDefault());

world.navigation.addEventListener('navigate', (event) => {
  const { destination, downloadRequest } = event as NavigateEvent;
  if (destination.sameDocument || downloadRequest !== null) return;
  event.preventDefault();
  tellHost({ kind: 'leave', url: destination.url });
});

// The first word tells the host where this document's preload script can be reached.
world[HOST_BINDING]('');

for (const change of ['load', 'focus', 'blur', 'resize'])
  world.addEventListener(change, tellWindow);
world.document.addEventListener('visibilitychange', tellWindow);

function tellWindow(): void {
  tellHost({ kind: 'window', isFocused: world.document.hasFocus() });
}

function tellHost(message: PageMessage): void {
  world[HOST_BINDING](toText(message));
}
