/*
 * Runs the history members against a host in memory that follows the same protocol of states,
 * pieces and parts as they expect. Writes are judged twice: by `crossed`, the number of messages
 * in each edit that reached the host, and by the list that the host ends up with. Reads come back
 * gzipped in pieces of two messages, so even short lists take several steps.
 */
import { expect, it } from 'vitest';
import type { HistoryEdit } from '../common/bridge';
import { createHistoryMembers } from './history';

const MAMA = 'mama@household.test';

async function pack(text: string) {
  const packed = new Blob([text]).stream().pipeThrough(new CompressionStream('gzip'));
  return new Uint8Array(await new Response(packed).arrayBuffer());
}

/** A host that keeps lists in memory and notes the size of every message that crosses. */
function makeHost() {
  const lists = new Map<string, unknown[]>();
  const crossed: number[] = [];
  let state = 0;
  let broken: string | null = null;
  let added: unknown[] = [];
  const host = {
    lists,
    crossed,
    // Moves the state on without touching a list, so the next edit that names the older state is
    // refused.
    forget: () => state++,
    breakOnce: (text: string) => {
      broken = text;
    },
    historyKeys: async () => ({ ok: true as const, chatKeys: [...lists.keys()] }),
    // With five messages the pieces start at 0, 2 and 4, and the last answers `next: null`. A
    // doubtful read clears the damage, which until then spoils each piece.
    async historyRead(_account: string, chatKey: string, first: number, isDoubtful?: boolean) {
      if (chatKey === 'held') return { ok: false as const, error: 'EBUSY' };
      if (isDoubtful) broken = null;
      const list = lists.get(chatKey) ?? [];
      const messages = await pack(broken ?? JSON.stringify(list.slice(first, first + 2)));
      const next = first + 2 < list.length ? first + 2 : null;
      return { ok: true as const, state: `${state}`, messages, next };
    },
    async historyEdit(_account: string, chatKey: string, edit: HistoryEdit) {
      const messages: unknown[] = JSON.parse(edit.messages);
      crossed.push(messages.length);
      if (edit.part === 0) added = [];
      added.push(...messages);
      // Parts before the last are only collected. The state is compared and the list changed once
      // the last one is here.
      if (edit.part < edit.parts - 1) return { ok: true as const, state: '' };
      if (edit.state !== null && edit.state !== `${state}`)
        return { ok: false as const, error: '' };
      // A null state means the whole list is coming, so it starts from an empty one and skips the
      // comparison above.
      const list = edit.state === null ? [] : [...(lists.get(chatKey) ?? [])];
      list.splice(edit.at, edit.remove, ...added);
      lists.set(chatKey, list);
      state++;
      return { ok: true as const, state: `${state}` };
    },
    async historyDelete(_account: string, chatKey: string) {
      lists.delete(chatKey);
      return { ok: true as const };
    },
  };
  return host;
}

const messages = (count: number) => Array.from({ length: count }, (_, id) => ({ id }));

it('sends only what changed, and the host ends with the same list', async () => {
  const host = makeHost();
  const history = createHistoryMembers(host);
  let list: unknown[] = messages(500);
  await history.historyPut(MAMA, 'chat', list);
  expect(host.crossed.splice(0)).toEqual([200, 200, 100]);

  // Each change is paired with the sizes of the edits it may cost. Dropping three messages still
  // takes one edit, with nothing in it but a `remove` of 3, while a copy with the same objects
  // sends none at all.
  const changes: [(list: unknown[]) => unknown[], number[]][] = [
    [(before) => [...before, { id: 'new' }], [1]],
    [(before) => before.with(100, { id: 'edited' }), [1]],
    [(before) => [{ id: 'old' }, ...before], [1]],
    [(before) => before.slice(0, -3), [0]],
    [(before) => [...before], []],
  ];
  for (const [change, crossed] of changes) {
    list = change(list);
    await history.historyPut(MAMA, 'chat', list);
    expect(host.crossed.splice(0)).toEqual(crossed);
    expect(host.lists.get('chat')).toEqual(list);
  }
});

it('knows the lists it has read, and sends everything to a host that has not kept up', async () => {
  const host = makeHost();
  host.lists.set('chat', messages(5));
  const history = createHistoryMembers(host);
  const read = (await history.historyGetAll(MAMA)).chats.chat ?? [];
  expect(read).toEqual(messages(5));

  // The answer is a copy of the remembered list. Were it the same array, this push would change
  // both, and the put would find nothing to send.
  read.push({ id: 5 });
  await history.historyPut(MAMA, 'chat', read);
  expect(host.crossed.splice(0)).toEqual([1]);
  host.forget();
  await history.historyPut(MAMA, 'chat', [...read, { id: 6 }]);
  // The first attempt carries only the new message and is refused for its old state; then all
  // seven follow.
  expect(host.crossed).toEqual([1, 7]);
  expect(host.lists.get('chat')).toEqual(messages(7));
});

it('asks the host to look again when a piece is damaged', async () => {
  const host = makeHost();
  host.lists.set('chat', messages(3));
  host.breakOnce('[{"id":');
  const answer = await createHistoryMembers(host).historyGetAll(MAMA);
  expect(answer).toEqual({ ok: true, chats: { chat: messages(3) } });
});

it("doesn't take a chat that can't be read now for an empty one", async () => {
  const host = makeHost();
  host.lists.set('held', messages(3));
  host.lists.set('chat', messages(1));
  const history = createHistoryMembers(host);
  await expect(history.historyGet(MAMA, 'held')).rejects.toThrow('unreadable');
  // Here the unreadable chat does come back as an empty list, so that it doesn't cost the others;
  // only `historyGet` tells the two cases apart.
  expect((await history.historyGetAll(MAMA)).chats).toEqual({ held: [], chat: messages(1) });
});
