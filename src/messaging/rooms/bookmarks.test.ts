import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { parseXml, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import type { XmppClient } from '../../session/client';
import { sessionGuard } from '../../session/guard';
import { setLocalJid, setXmpp } from '../../session/runtime';
import { loadBookmarksAndJoin } from './autojoin';
import { addBookmarkIfMissing, readBookmarks, removeBookmark, upsertBookmark } from './bookmarks';
import { deletedOffline } from './deleted-offline';
import { absenceFrom } from './standing';

const ROOM = bareJid('dacha@groups.household.test');
const STORED = `<storage xmlns="storage:bookmarks">
  <url url="https://example.org/" name="Рецепты"/>
  <conference jid="Books@groups.household.test" autojoin="0"><nick>Мамочка</nick>
    <password>тайна</password><mark xmlns="urn:example:colour">red</mark></conference>
  <conference jid="school@groups.household.test" name="Школа"/>
</storage>`;

let server: ReturnType<typeof makeServer>;
beforeEach(() => {
  server = makeServer();
  useSession.getState().setOnline('mama@household.test/desk');
  setLocalJid('mama@household.test/desk');
  setXmpp(server.client);
});
afterEach(() => {
  setXmpp(null);
  useSession.getState().reset();
});

it('takes the newer kind of a bookmark, and what only the older one knows', async () => {
  server.published = `<items><item id="books@groups.household.test">
    <conference xmlns="urn:xmpp:bookmarks:1" name="Книги" autojoin="true"/></item></items>`;
  expect((await readBookmarks(server.client)).rooms).toMatchObject([
    {
      jid: 'books@groups.household.test',
      name: 'Книги',
      autojoin: true,
      nick: 'Мамочка',
      password: 'тайна',
    },
    { jid: 'school@groups.household.test', name: 'Школа', autojoin: true, nick: 'mama' },
  ]);
});

it('leaves everything that others have noted as it is', async () => {
  await upsertBookmark(ROOM, 'Дача', true);
  await upsertBookmark(bareJid('books@groups.household.test'), 'Книги', true);
  expect(server.writes).toBe(2);
  expect(server.text()).toContain('<url url="https://example.org/" name="Рецепты"/>');
  expect(server.text()).toContain(
    '<password>тайна</password><mark xmlns="urn:example:colour">red</mark>',
  );
  await removeBookmark(bareJid('books@groups.household.test'));
  expect(server.text()).not.toContain('тайна');
  expect(server.text()).toContain('Школа');
});

it('writes only what has changed, one change after the other', async () => {
  await Promise.all([
    upsertBookmark(ROOM, 'Дача', true),
    upsertBookmark(ROOM, 'Дача', true),
    addBookmarkIfMissing(ROOM, 'Каюта', false),
    upsertBookmark(bareJid('choir@groups.household.test'), 'Хор', true),
  ]);
  expect(server.writes).toBe(2);
  expect(server.text().match(/Дача|Хор/g)).toEqual(['Дача', 'Хор']);
});

it('tells the other devices of each new room, also of a cabin, which nobody enters by itself', async () => {
  const send = vi.spyOn(server.client, 'send');
  await addBookmarkIfMissing(ROOM, 'Каюта', false);
  await addBookmarkIfMissing(ROOM, 'Каюта', false);
  expect(send).toHaveBeenCalledTimes(1);
});

it('has noted a room also when the line breaks before the other devices hear of it', async () => {
  vi.spyOn(server.client, 'send').mockRejectedValue(new Error('Нет связи'));
  await upsertBookmark(ROOM, 'Дача', true);
  expect(server.text()).toContain('Дача');
});

it('writes nothing over bookmarks that it could not read', async () => {
  server.isBroken = true;
  await expect(upsertBookmark(ROOM, 'Дача', true)).rejects.toThrow();
  expect(server.writes).toBe(0);
  setXmpp(null);
  await removeBookmark(ROOM);
  expect(deletedOffline().take()).toEqual([ROOM]);
  expect(deletedOffline().take()).toEqual([]);
});

it('asks again for the rooms that the server could not name, and takes none for left', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const session = { client: server.client, jid: 'mama@household.test', guard: sessionGuard() };
  server.isBroken = true;
  await loadBookmarksAndJoin(session);
  expect(absenceFrom(ROOM)).toBeNull();
  server.isBroken = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(absenceFrom(ROOM)).toBe('away');
  expect(absenceFrom(bareJid('school@groups.household.test'))).not.toBe('away');
});

it('makes a group of no chat with somebody, whatever the server has noted', async () => {
  const papa = bareJid('papa@household.test');
  useSession.getState().setContacts([{ jid: papa, name: 'Папа', subscription: 'both' }]);
  server.published = `<items><item id="${papa}"><conference name="Папа"/></item></items>`;
  const session = { client: server.client, jid: 'mama@household.test', guard: sessionGuard() };
  void loadBookmarksAndJoin(session).catch(() => {});
  const kinds = () => useSession.getState().contacts.map(({ name, kind }) => [name, kind]);
  await vi.waitFor(() => expect(kinds()).toContainEqual(['Школа', 'group']));
  expect(kinds()).toContainEqual(['Папа', undefined]);
});

/** A server that keeps the bookmarks as they are given to it. */
function makeServer() {
  let stored = parse(STORED);
  const state = {
    published: '<items/>',
    isBroken: false,
    writes: 0,
    text: () => String(stored),
    client: { iqCaller: { request }, send: async () => {} } as unknown as XmppClient,
  };

  async function request(iq: XmlElement): Promise<XmlElement> {
    if (state.isBroken) throw new Error('Сервер не отвечает');
    // As it goes over the line.
    const copy = parse(String(iq));
    const query = copy.getChild('query');
    if (!query) return xml('iq', null, xml('pubsub', null, parse(state.published)));
    if (iq.attrs.type === 'set') {
      state.writes += 1;
      stored = query.getChild('storage') as XmlElement;
    }
    return xml('iq', null, xml('query', { xmlns: 'jabber:iq:private' }, parse(String(stored))));
  }
  return state;
}

function parse(text: string): XmlElement {
  const element = parseXml(text.replace(/>\s+</g, '><'));
  if (!element) throw new Error('not XML');
  return element;
}
