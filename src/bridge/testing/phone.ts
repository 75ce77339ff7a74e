import { Capacitor } from '@capacitor/core';

type Callback = (data: unknown) => void;
/** A native method gets one record and answers with one; throwing refuses. */
type Plugin = Record<string, ((options: never) => unknown) | undefined>;

/** Where the runtime looks for the phone's side of it. */
interface NativeSide {
  PluginHeaders?: { name: string; methods: { find: (isIt: IsMethod) => object | undefined } }[];
  nativePromise(plugin: string, method: string, options?: object): Promise<unknown>;
  nativeCallback(plugin: string, method: string, options: object, callback: Callback): string;
  isPluginAvailable(name: string): boolean;
}

type IsMethod = (method: { name: string }) => boolean;

interface Listener {
  plugin: string;
  event: unknown;
  callback: Callback;
}

/** The runtime asks only once for a plugin's methods, and a test may change them. */
let present: Record<string, Plugin | undefined> = {};

const runtime = Capacitor as unknown as NativeSide;
const page = globalThis as { androidBridge?: object };

/**
 * Makes this page believe that it runs in the Android shell, with these plugins and no others. What
 * a plugin has no function for, it refuses. A call reaches it as a copy, as on a phone.
 */
export function startPhone(plugins: Record<string, Plugin | undefined> = {}) {
  const listeners = new Map<string, Listener>();
  const isAvailable = runtime.isPluginAvailable;
  page.androidBridge = {};
  present = plugins;
  runtime.isPluginAvailable = (name) => plugins[name] !== undefined;
  runtime.PluginHeaders ??= [];
  for (const name of Object.keys(plugins)) {
    if (runtime.PluginHeaders.every((header) => header.name !== name)) {
      const find = (isIt: IsMethod) => findMethod(present[name] ?? {}, isIt);
      runtime.PluginHeaders.push({ name, methods: { find } });
    }
  }
  runtime.nativePromise = async (plugin, name, options = {}) => {
    return plugins[plugin]?.[name]?.(copyOf(options) as never);
  };
  runtime.nativeCallback = (plugin, name, options, callback) => {
    const { eventName, callbackId } = options as { eventName?: string; callbackId?: string };
    if (name === 'removeListener') listeners.delete(callbackId ?? '');
    const id = crypto.randomUUID();
    if (name === 'addListener') listeners.set(id, { plugin, event: eventName, callback });
    return id;
  };
  return {
    /** Something happens on the phone. */
    emit(plugin: string, event: string, data: object = {}) {
      for (const listener of listeners.values()) {
        if (listener.plugin === plugin && listener.event === event) listener.callback(copyOf(data));
      }
    },
    stop() {
      delete page.androidBridge;
      runtime.isPluginAvailable = isAvailable;
    },
  };
}

function findMethod(plugin: Plugin, isIt: IsMethod) {
  if (['addListener', 'removeListener'].some((name) => isIt({ name }))) return {};
  return Object.keys(plugin).some((name) => isIt({ name })) ? { rtype: 'promise' } : undefined;
}

function copyOf(data: object): unknown {
  return JSON.parse(JSON.stringify(data));
}
