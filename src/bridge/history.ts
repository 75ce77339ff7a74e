import type { PlatformBridge } from '../common/bridge';
import { createQueues } from '../common/queues';

const PART_MESSAGES = 200;
/** So that many chats that change together don't stop the page for the sum of them. */
const CHATS_AT_ONCE = 8;

export interface HistoryMembers
  extends Pick<PlatformBridge, 'historyGetAll' | 'historyPut' | 'historyDelete'> {
  /** One chat alone. Fails when it can't be read now; then it must not be replaced either. */
  historyGet(account: string, chatKey: string): Promise<unknown[]>;
}
export type HistorySteps = Pick<
  PlatformBridge,
  'historyKeys' | 'historyRead' | 'historyEdit' | 'historyDelete'
>;

/** A list that the host holds, message for message. */
interface StoredList {
  state: string;
  messages: readonly unknown[];
}

/**
 * The history members on top of the host's small steps: only what changed since the last call
 * crosses to the host, so one new message costs the same in a chat of any length. Changes are found
 * by identity: a message that was changed in place counts as unchanged.
 */
export function createHistoryMembers(host: HistorySteps): HistoryMembers {
  const stored = new Map<string, StoredList>();
  // Each change counts on the list before it.
  const queues = createQueues();
  const lanes = createQueues();
  let lastLane = 0;

  /** Sends a change in parts, each prepared only when its turn comes. */
  async function sendChange(account: string, chatKey: string, change: HostChange) {
    const { messages } = change;
    const parts = Math.max(1, Math.ceil(messages.length / PART_MESSAGES));
    for (let part = 0; ; part++) {
      lastLane = (lastLane + 1) % CHATS_AT_ONCE;
      const answer = await lanes.run(`${lastLane}`, () => {
        const some = messages.slice(part * PART_MESSAGES, (part + 1) * PART_MESSAGES);
        const edit = { ...change, messages: JSON.stringify(some), part, parts };
        return host.historyEdit(account, chatKey, edit);
      });
      if (!answer.ok || part === parts - 1) return answer;
    }
  }

  function readChat(account: string, chatKey: string): Promise<unknown[]> {
    const name = listName(account, chatKey);
    return queues.run(name, async () => {
      const read = (isDoubtful: boolean) => readPieces(host, account, chatKey, isDoubtful);
      const list = (await read(false)) ?? (await read(true));
      if (!list) throw new Error('chat unreadable');
      stored.set(name, list);
      return [...list.messages];
    });
  }

  return {
    historyGet: readChat,

    async historyGetAll(account) {
      const answer = await host.historyKeys(account);
      if (!answer.ok) return { ...answer, chats: {} };
      const chats: [string, unknown[]][] = [];
      const waiting = answer.chatKeys.values();
      const readers = Array.from({ length: CHATS_AT_ONCE }, async () => {
        for (const chatKey of waiting) {
          chats.push([chatKey, await readChat(account, chatKey).catch(() => [])]);
        }
      });
      await Promise.all(readers);
      return { ok: true, chats: Object.fromEntries(chats) };
    },

    historyPut(account, chatKey, messages) {
      const name = listName(account, chatKey);
      const list = [...messages];
      return queues.run(name, async () => {
        const known = stored.get(name);
        const change = known && { state: known.state, ...changeOf(known.messages, list) };
        if (change && change.remove === 0 && change.messages.length === 0) return { ok: true };
        stored.delete(name);
        let answer = change && (await sendChange(account, chatKey, change));
        // A host that lost track of the list gets all of it.
        if (!answer?.ok) {
          const all = { state: null, at: 0, remove: Number.MAX_SAFE_INTEGER, messages: list };
          answer = await sendChange(account, chatKey, all);
        }
        if (!answer.ok) return answer;
        stored.set(name, { state: answer.state, messages: list });
        return { ok: true };
      });
    },

    historyDelete(account, chatKey) {
      const name = listName(account, chatKey);
      return queues.run(name, () => {
        stored.delete(name);
        return host.historyDelete(account, chatKey);
      });
    },
  };
}

/** The messages from `at` on, `remove` of them, give way to `messages`. */
export interface ListChange {
  at: number;
  remove: number;
  messages: readonly unknown[];
}

/** A change of a list that the host holds, not yet cut into parts. */
interface HostChange extends ListChange {
  state: string | null;
}

/** What lies between the messages that both lists begin and end with. */
export function changeOf(old: readonly unknown[], messages: readonly unknown[]): ListChange {
  const shorter = Math.min(old.length, messages.length);
  let at = 0;
  while (at < shorter && old[at] === messages[at]) at++;
  let same = 0;
  while (same < shorter - at && old.at(-1 - same) === messages.at(-1 - same)) same++;
  const remove = old.length - same - at;
  return { at, remove, messages: messages.slice(at, messages.length - same) };
}

/** The whole list; null when it changed meanwhile or a piece isn't JSON. */
async function readPieces(
  host: HistorySteps,
  account: string,
  chatKey: string,
  isDoubtful: boolean,
): Promise<StoredList | null> {
  const messages: unknown[] = [];
  let state: string | null = null;
  for (let first: number | null = 0; first !== null; ) {
    const piece = await host.historyRead(account, chatKey, first, isDoubtful && first === 0);
    if (!piece.ok || (state !== null && piece.state !== state)) return null;
    try {
      messages.push(...(await unpack(piece.messages)));
    } catch {
      return null;
    }
    state = piece.state;
    first = piece.next;
  }
  return state === null ? null : { state, messages };
}

/** Mostly beside the page's thread. Fails on what isn't JSON. */
async function unpack(packed: Uint8Array<ArrayBuffer>): Promise<unknown[]> {
  const unpacked = new Blob([packed]).stream().pipeThrough(new DecompressionStream('gzip'));
  return new Response(unpacked).json();
}

/** One name for an account's chat, however the address is written. */
export function listName(account: string, chatKey: string): string {
  return `${account.trim().toLowerCase()}\n${chatKey}`;
}
