// For tests only: the browser's end of servers that server/browser-tests.mjs runs.
import { commands } from 'vitest/browser';

/** A web server with the answers that a test lays down; server/file-server.mjs knows them. */
export interface TestFileServer {
  /** A public name that leads to this machine. */
  url: string;
  port: number;
  asked(): Promise<string[]>;
  connections(): Promise<number>;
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
