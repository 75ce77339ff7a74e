// For tests only: the browser's end of servers that server/browser-tests.mjs runs.
import { commands } from 'vitest/browser';

/** A web server with the answers that a test lays down; server/file-server.mjs knows them. */
export interface TestFileServer {
  /** A public name that leads to this machine. */
  url: string;
  port: number;
  asked(): Promise<string[]>;
  connections(): Promise<number>;
  open(): Promise<number>;
  stop(): Promise<void>;
}

/** The relay of the maker's bots; server/relay.mjs explains its methods. */
export interface TestRelay {
  url: string;
  asked(): Promise<string[]>;
  confirm(code: string, token: string, telegram?: object): Promise<void>;
  refuse(code: string): Promise<void>;
  report(token: string, report: object | null): Promise<void>;
  be(changed: { delayMs?: number; status?: number }): Promise<void>;
  stop(): Promise<void>;
}

declare module 'vitest/internal/browser' {
  interface BrowserCommands {
    household(handle: string | null, method: string, ...args: unknown[]): Promise<unknown>;
  }
}

export async function startFileServer(answers: Record<string, object>): Promise<TestFileServer> {
  return (await callHousehold(null, 'files', answers)) as TestFileServer;
}

/** The same as the server of sealed files, which speaks HTTPS alone. */
export async function startSecureFileServer(
  answers: Record<string, object>,
): Promise<TestFileServer> {
  return (await callHousehold(null, 'secure files', answers)) as TestFileServer;
}

export async function startRelay(): Promise<TestRelay> {
  return (await callHousehold(null, 'relay')) as TestRelay;
}

/** What this browser holds in memory, with all its processes. */
export async function browserMemoryMb(): Promise<number> {
  return Number(await commands.household(null, 'memory'));
}

/** Calls a method of a server, which answers with plain data or with something to call. */
export async function callHousehold(handle: string | null, method: string, ...args: unknown[]) {
  const result = await commands.household(handle, method, ...args);
  return isHeld(result) ? remote(result) : result;
}

function isHeld(result: unknown): result is { handle: string } {
  return typeof result === 'object' && result !== null && 'handle' in result;
}

/** Plain values are here already; everything else is a method at the other end. */
function remote(held: { handle: string }): object {
  return new Proxy(held, {
    get(values, name) {
      if (typeof name === 'symbol' || name === 'then') return undefined;
      if (name in values) return Reflect.get(values, name);
      return (...args: unknown[]) => callHousehold(held.handle, name, ...args);
    },
  });
}
