import { isRecord } from '../../src/common/record';

/** What crosses between the preload script's world and the page's: clones, never objects. */
export type Crossing =
  | { kind: 'expose'; name: string; value: unknown }
  | { kind: 'capture'; ask: unknown }
  | { kind: 'call'; id: number; args: unknown[] }
  | { kind: 'answer'; value?: unknown; error?: string }
  | { kind: 'settle'; id: number; value?: unknown; error?: string };

type Anything = (...args: unknown[]) => unknown;
type Settle = { resolve: (value: unknown) => void; reject: (error: Error) => void };

/**
 * One side of the border between two script worlds. Plain data crosses as a copy, a function as a
 * number that the other side wraps into a function of its own, and so does a promise.
 */
export function createMembrane(send: (crossing: Crossing) => void) {
  // A function's index is its number across the border. Nothing may be removed or reordered, since
  // the other side can call any number it was given.
  const functions: Anything[] = [];
  // Promises that the other side owns, under the numbers it gave them, waiting here for their
  // 'settle'.
  const promises = new Map<number, Settle>();
  let lastPromise = 0;
  let answer: Extract<Crossing, { kind: 'answer' }> | null = null;

  function pack(value: unknown): unknown {
    // `push` returns the new length, so the first function crosses as { $function: 0 }.
    if (typeof value === 'function') return { $function: functions.push(value as Anything) - 1 };
    if (value instanceof Promise) {
      const id = ++lastPromise;
      // These callbacks run only after the current synchronous code, so the marker is already
      // unpacked on the other side when 'settle' arrives.
      value.then(
        (result) => send({ kind: 'settle', id, value: pack(result) }),
        (error) => send({ kind: 'settle', id, error: messageOf(error) }),
      );
      return { $promise: id };
    }
    if (Array.isArray(value)) return value.map(pack);
    return isPlain(value) ? mapMembers(value, pack) : value;
  }

  function unpack(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(unpack);
    if (!isPlain(value)) return value;
    // Markers are told from data by these member names alone, so plain data must not use them with
    // a number.
    const { $function: target, $promise: promise } = value;
    if (typeof target === 'number') return (...args: unknown[]) => call(target, args);
    if (typeof promise === 'number') {
      return new Promise((resolve, reject) => promises.set(promise, { resolve, reject }));
    }
    return mapMembers(value, unpack);
  }

  /** Events reach the other world at once, so the answer is there when `send` returns. */
  function call(id: number, args: unknown[]): unknown {
    // One slot is enough even for nested calls: the other side answers the outer call last.
    // Clearing it keeps an old answer from passing for a new one.
    answer = null;
    send({ kind: 'call', id, args: args.map(pack) });
    const given = answer as Extract<Crossing, { kind: 'answer' }> | null;
    if (!given) throw new Error('no answer from the other world');
    // Just the message crosses, so the caller gets a new error of its own world.
    if (given.error !== undefined) throw new Error(given.error);
    return unpack(given.value);
  }

  function receive(crossing: Crossing): void {
    if (crossing.kind === 'answer') {
      answer = crossing;
    } else if (crossing.kind === 'call') {
      try {
        const value = functions[crossing.id]?.(...crossing.args.map(unpack));
        send({ kind: 'answer', value: pack(value) });
      } catch (error) {
        send({ kind: 'answer', error: messageOf(error) });
      }
    } else if (crossing.kind === 'settle') {
      const pending = promises.get(crossing.id);
      // A promise settles once, so its entry can go. A number that isn't known is ignored.
      promises.delete(crossing.id);
      if (crossing.error === undefined) pending?.resolve(unpack(crossing.value));
      else pending?.reject(new Error(crossing.error));
    }
  }

  return { pack, unpack, receive };
}

function isPlain(value: unknown): value is Record<string, unknown> {
  // The tag leaves out dates, maps and errors, which `pack` hands on as they are. An instance of
  // an ordinary class passes as plain and loses its prototype.
  return isRecord(value) && Object.prototype.toString.call(value) === '[object Object]';
}

function mapMembers(record: Record<string, unknown>, map: (value: unknown) => unknown) {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value)]));
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
