import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { CDPSession } from 'playwright-core';

/** One page's, or the whole browser's, end of the DevTools protocol. */
export type DevTools = Pick<CDPSession, 'send' | 'on' | 'off' | 'once'>;

export interface Chromium {
  browser: DevTools;
  /** The session that a "Target.attachedToTarget" event names. */
  session(id: string): DevTools;
  /** Settles when the process has ended, whatever ended it, with the last that it said. */
  ended: Promise<string>;
  /** Lets it write its profile and ends it. */
  close(): Promise<void>;
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

const CLOSE_LIMIT_MS = 3_000;
const LAST_WORDS_LENGTH = 1_000;

/** Starts a Chromium that only this process can steer: there is a pipe, and no port. */
export function startChromium(program: string, flags: readonly string[]): Chromium {
  const child = spawn(program, ['--remote-debugging-pipe', ...flags], {
    // A group of its own: Ctrl+C must reach the host first, which then ends the pages in order.
    detached: true,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  });
  let lastWords = '';
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    if (process.env.ELECTRON_ENABLE_LOGGING) process.stderr.write(text);
    lastWords = (lastWords + text).slice(-LAST_WORDS_LENGTH);
  });
  const input = child.stdio[3] as Writable;
  const output = child.stdio[4] as Readable;
  const waiting = new Map<number, (message: Message) => void>();
  const sessions = new Map<string, EventEmitter & DevTools>();
  let lastId = 0;

  const ended = new Promise<string>((resolve) => {
    child.once('error', (error) => resolve(error.message));
    // After its last words, unlike "exit".
    child.once('close', () => resolve(lastWords.trim()));
  });
  void ended.then(() => {
    for (const answer of waiting.values()) answer({ error: { message: 'Chromium has ended' } });
    waiting.clear();
  });
  // A pipe breaks when its process ends, which `ended` tells already.
  input.on('error', () => {});
  readMessages(output, (message) => {
    if (message.id !== undefined) {
      waiting.get(message.id)?.(message);
      waiting.delete(message.id);
    } else if (message.method) {
      sessions.get(message.sessionId ?? '')?.emit(message.method, message.params);
    }
  });

  function session(sessionId = ''): DevTools {
    const known = sessions.get(sessionId);
    if (known) return known;
    const send = (method: string, params: object = {}) =>
      new Promise((resolve, reject) => {
        if (child.exitCode !== null) throw new Error('Chromium has ended');
        const id = ++lastId;
        waiting.set(id, ({ error, result }) =>
          error ? reject(new Error(`${method}: ${error.message}`)) : resolve(result),
        );
        input.write(
          `${JSON.stringify({ id, method, params, sessionId: sessionId || undefined })}\0`,
        );
      });
    const made = Object.assign(new EventEmitter(), { send }) as EventEmitter & DevTools;
    sessions.set(sessionId, made);
    return made;
  }

  return {
    browser: session(),
    session,
    ended,
    async close() {
      const late = setTimeout(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS);
      session()
        .send('Browser.close')
        .catch(() => {});
      await ended;
      clearTimeout(late);
    },
  };
}

/** Messages end with a zero byte and may come in any number of pieces. */
function readMessages(output: Readable, onMessage: (message: Message) => void): void {
  let pieces: Buffer[] = [];
  output.on('data', (data: Buffer) => {
    let rest = data;
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      pieces.push(rest.subarray(0, end));
      onMessage(JSON.parse(Buffer.concat(pieces).toString()));
      pieces = [];
      rest = rest.subarray(end + 1);
    }
    if (rest.length > 0) pieces.push(rest);
  });
}
