/*
 * Runs a real client session against a test server and checks how it answers incoming requests:
 * once each, with the right error, and without losing the connection. All tests share one
 * connection and one recording of its traffic. Each delivers raw stanzas to the client as if the
 * server had sent them, then looks in the recording for answers with its own id. What a sender
 * gets depends on whether the roster knows them, so the setup waits for the roster before the
 * first test.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { firstChildElement, parseXml, type XmlElement } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { useSettings } from '../platform/settings';
import { connectXmpp, disconnectXmpp } from './connection';
import { sessionPlan } from './plan';
import { loadRoster } from './roster';
import { getLocalJid } from './runtime';
import { householdAccounts, sharedServer, type TestLink, type TestServer } from './testing';

const ASKER = 'papa@household.test/phone';
let server: TestServer;
let link: TestLink;

beforeAll(async () => {
  const { mama } = await householdAccounts();
  server = await sharedServer();
  link = await server.openLink({ record: true });
  useSettings.setState({ xmppWsUrl: link.wsUrl });
  // The plan is cut down before connecting: the roster is loaded, and one handler is there just to
  // fail.
  Object.assign(sessionPlan, {
    online: [loadRoster],
    requests: [
      {
        type: 'set',
        xmlns: 'urn:test:broken',
        name: 'x',
        answer() {
          throw new Error('broken');
        },
      },
    ],
  });
  await server.addContacts(mama.user, [{ jid: bareJid(ASKER), subscription: 'both' }]);
  await connectXmpp(mama);
  // Until the roster is in, the asker would count as a stranger and get a stranger's answers.
  const isKnown = () => useSession.getState().contacts.some(({ jid }) => jid === bareJid(ASKER));
  await vi.waitFor(() => expect(isKnown()).toBe(true));
});

afterAll(disconnectXmpp);

let id = '';
// The recording grows over the whole run, so a fresh id keeps the answers of one test apart from
// those of the others.
beforeEach(() => {
  id = crypto.randomUUID();
});

/** What the client has sent in answer to a request. */
async function answers(to = id): Promise<XmlElement[]> {
  // The recording holds both directions. Text that doesn't parse into an element is dropped.
  const sent = (await link.heard()).filter(({ from }) => from === 'client');
  return sent.flatMap(({ text }) => parseXml(text) ?? []).filter(({ attrs }) => attrs.id === to);
}

/**
 * Puts an answer into a short form to compare: an error gives its type and condition, as in
 * "cancel service-unavailable", and a success gives "result".
 */
function describe(answer: XmlElement | undefined): string | undefined {
  const error = answer?.getChild('error');
  return error ? `${error.attrs.type} ${firstChildElement(error)?.name}` : answer?.attrs.type;
}

/**
 * The children go in as raw XML, so a caller has to escape text itself.
 */
const ask = (type: string, children: string, from = ASKER) =>
  server.deliver(
    `<iq type="${type}" id="${id}" from="${from}" to="${getLocalJid()}">${children}</iq>`,
  );

it('is neither deafened nor kept busy by a question that nobody could mean', async () => {
  const { noteStreamError } = useSession.getState();
  noteStreamError(null);
  // 8000 elements, one inside the other, about 136,000 characters: code that walks the tree by
  // recursion could run out of stack.
  const deep = '<x xmlns="x">'.repeat(8000) + '</x>'.repeat(8000);
  await ask('get', `<x xmlns="x">${'&gt;'.repeat(35_000)}</x>`);
  await ask('get', deep);
  await server.deliver(
    `<iq type="get" id="${id}" from="@" to="${getLocalJid()}"><x xmlns="x"/></iq>`,
  );
  // An answer has to repeat the id, and this one takes 150,000 characters when escaped.
  const longId = '&apos;'.repeat(25_000);
  const ping = '<ping xmlns="urn:xmpp:ping"/>';
  await server.deliver(
    `<iq type="get" id="${longId}" from="${ASKER}" to="${getLocalJid()}">${ping}</iq>`,
  );
  await server.deliver(`<iq type="get" id="next-${id}" to="${getLocalJid()}"><x xmlns="x"/></iq>`);
  // An answer to this last, ordinary question shows that the client still listens after all the
  // odd ones.
  await vi.waitFor(async () => expect(await answers(`next-${id}`)).toHaveLength(1));
  const given = await answers();
  // Three questions carried this id, and just two of them are answered.
  expect(given.map(describe)).toEqual(Array(2).fill('cancel service-unavailable'));
  // The single child is the error itself: the huge question isn't sent back with it.
  expect(given.map((answer) => answer.getChildElements().length)).toEqual([1, 1]);
  expect(useSession.getState()).toMatchObject({ conn: 'online', error: null });
});

it.each([
  ['a ping', 'get', ['<ping xmlns="urn:xmpp:ping"/>'], 'result'],
  [
    'service discovery',
    'get',
    ['<query xmlns="http://jabber.org/protocol/disco#info"/>'],
    'result',
  ],
  ['an unknown question', 'get', ['<time xmlns="urn:xmpp:time"/>'], 'cancel service-unavailable'],
  ['an unknown order', 'set', ['<x xmlns="urn:test:unknown"/>'], 'cancel service-unavailable'],
  ['a plain call', 'set', ['<jingle xmlns="urn:xmpp:jingle:1"/>'], 'cancel not-authorized'],
  ['a broken handler', 'set', ['<x xmlns="urn:test:broken"/>'], 'cancel internal-server-error'],
  ['a foreign roster push', 'set', [rosterPush(['thief'])], 'cancel service-unavailable'],
])('gives exactly one answer to %s', async (_case, type, children, expected) => {
  await ask(type, children.join(''));
  // A second answer would be on its way before the answer to this one.
  const next = `next-${id}`;
  await server.deliver(`<iq type="get" id="${next}" to="${getLocalJid()}"><x xmlns="x"/></iq>`);
  await vi.waitFor(async () => expect(await answers(next)).toHaveLength(1));
  const given = await answers();
  // The whole list is compared, so a missing answer fails the test as well as a doubled one.
  expect(given.map(describe)).toEqual([expected]);
  expect(given[0]?.attrs.to).toBe(ASKER);
});

// A contact gets a result for the first two and "not-authorized" for the call. A stranger gets the
// same error for all three, and so can't learn from it that the user is online.
it.each([
  ['get', '<ping xmlns="urn:xmpp:ping"/>'],
  ['get', '<query xmlns="http://jabber.org/protocol/disco#info"/>'],
  ['set', '<jingle xmlns="urn:xmpp:jingle:1"/>'],
])('answers a stranger like a server whose user is away: %s %s', async (type, question) => {
  await ask(type, question, 'stranger@household.test/phone');
  const away = ['cancel service-unavailable'];
  await vi.waitFor(async () => expect((await answers()).map(describe)).toEqual(away));
});

it('takes a roster push of its own server, and confirms it', async () => {
  // The account's own bare address is what sets this push apart from the foreign one, which came
  // from a contact.
  const own = getLocalJid()?.split('/')[0];
  await server.deliver(
    `<iq type="set" id="${id}" from="${own}" to="${getLocalJid()}">${rosterPush(['anna'])}</iq>`,
  );
  await vi.waitFor(async () => expect((await answers()).map(describe)).toEqual(['result']));
  const jids = useSession.getState().contacts.map(({ jid }) => jid);
  expect(jids).toContain('anna@household.test');
  // This name came in the foreign push of the table above, which must have left no trace.
  expect(jids).not.toContain('thief@household.test');
});

it('keeps the chat of somebody who asked to be on the roster and took it back', async () => {
  const own = getLocalJid()?.split('/')[0];
  const { setContacts } = useSession.getState();
  // The guest has no subscription, while the next contact has a mutual one. The push removes both,
  // and only the mutual one may vanish.
  setContacts([{ jid: bareJid('guest@household.test'), name: 'Гость' }]);
  setContacts([{ jid: bareJid('boris@household.test'), name: 'Боря', subscription: 'both' }]);
  const query = rosterPush(['guest', 'boris'], 'remove');
  await server.deliver(
    `<iq type="set" id="${id}" from="${own}" to="${getLocalJid()}">${query}</iq>`,
  );
  await vi.waitFor(async () => expect((await answers()).map(describe)).toEqual(['result']));
  const jids = useSession.getState().contacts.map(({ jid }) => jid);
  expect(jids).toContain('guest@household.test');
  expect(jids).not.toContain('boris@household.test');
});

function rosterPush(names: string[], subscription = 'both'): string {
  const items = names.map(
    (name) => `<item jid="${name}@household.test" subscription="${subscription}"/>`,
  );
  return `<query xmlns="jabber:iq:roster">${items.join('')}</query>`;
}
