import { contextBridge, ipcRenderer } from 'electron';
import { BRIDGE_GLOBAL, BRIDGE_MEMBERS, BRIDGE_VERSION, type BridgeMember } from '../common/bridge';
import { bridgeChannel, FLUSH_DONE } from './channels';

type Callback = (...args: unknown[]) => unknown;

/** Every member of the contract, and nothing else: the page can't name a channel of its own. */
const members = Object.entries(BRIDGE_MEMBERS).map(([name, { kind }]) => {
  const channel = bridgeChannel(name as BridgeMember);
  if (kind === 'request') {
    return [name, (...args: unknown[]) => ipcRenderer.invoke(channel, ...args)];
  }
  if (kind === 'message') {
    return [name, (...args: unknown[]) => ipcRenderer.send(channel, ...args)];
  }
  return [name, makeSubscription(channel, name === 'onAppFlush' ? callAndAnswer : call)];
});

contextBridge.exposeInMainWorld(BRIDGE_GLOBAL, {
  platform: process.platform,
  version: BRIDGE_VERSION,
  ...Object.fromEntries(members),
});

function makeSubscription(channel: string, run: typeof call) {
  // A list of records, because one callback may be subscribed twice.
  const subscribers = new Set<{ callback: Callback }>();
  ipcRenderer.on(channel, (_event, ...args) => {
    for (const { callback } of [...subscribers]) void run(callback, args);
  });
  return (callback: Callback) => {
    const subscriber = { callback };
    subscribers.add(subscriber);
    return () => {
      subscribers.delete(subscriber);
    };
  };
}

/** A callback that throws must not keep the others from theirs. */
async function call(callback: Callback, args: unknown[]): Promise<void> {
  try {
    await callback(...args);
  } catch (error) {
    console.error(error);
  }
}

/** The host waits for this answer before it ends, also when the writing has failed. */
async function callAndAnswer(callback: Callback, args: unknown[]): Promise<void> {
  await call(callback, args);
  ipcRenderer.send(FLUSH_DONE);
}
