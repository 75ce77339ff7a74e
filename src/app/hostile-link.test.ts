import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { serverNow } from '../chats/server-clock';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { utf8ToBase64 } from '../common/bytes';
import type { BareJid } from '../common/jid';
import { omemoManager } from '../omemo/manager';
import { setDeviceTrust } from '../omemo/trust';
import { ROSTER_NS, removeFromRoster } from '../session/roster';
import { connectPeer, householdAccounts, startServer } from '../session/testing';
import * as here from './testing/client';
import { openDeviceFrame } from './testing/frame';

type Client = typeof here;

const LIMIT = { timeout: 20_000 };
const PIN = '24681357';
const EVIL_NUMBER = '666666666';
const WRONG = { mac: '0'.repeat(64) };

/** The last session that anybody has spoken of. */
let sid = '';

beforeAll(() => {
  here.startClient();
  here.becomeComputer();
  const { controls } = here.signalsPlan;
  const take = controls.link;
  controls.link = (message, ...more) => {
    sid = message.getChild('link', NS.LINK)?.attrs.sid ?? '';
    take?.(message, ...more);
  };
});
afterEach(here.leave);

it('closes the computer to whoever guesses its PIN, or knocks again and again', async () => {
  const { mama, evil } = await threePeople();
  for (let guess = 0; guess < 5; guess++) {
    evil.say(mama.jid, 'hello', `guess${guess}`, { open: true });
    await evil.hear('challenge');
    if (guess === 2) {
      evil.say(mama.jid, 'bye', `guess${guess}`);
      continue;
    }
    // However often it is said, it is one guess.
    for (const _ of [1, 2]) evil.say(mama.jid, 'proof', `guess${guess}`, WRONG);
    expect(await evil.hear('deny')).toEqual({ why: 'pin' });
  }
  evil.say(mama.jid, 'hello', 'guess6', { open: true });
  expect(await evil.hear('deny')).toEqual({ why: 'wait' });
  expect(here.useLinkSession.getState().phase).toBe('idle');
  expect(here.toasts().at(-1)?.textContent).toContain('Вход закрыт на 30 с');
});

it('lets others in a minute after somebody has knocked and said no more', async () => {
  const { mama, papas, evil } = await threePeople();
  const { setTimeout: later } = window;
  const minutes: (() => void)[] = [];
  vi.spyOn(window, 'setTimeout').mockImplementation(((action: () => void, ms?: number) => {
    if (ms === 60_000) minutes.push(action);
    return later(action, ms);
  }) as typeof setTimeout);
  evil.say(mama.jid, 'hello', 'knock1', { open: true });
  await evil.hear('challenge');
  papas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(papas.useLinkSession.getState().note).toBe('Не пустили.'), LIMIT);
  for (const end of minutes) end();
  papas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(here.useDeskState.getState().open).toBe(true), LIMIT);
  vi.restoreAllMocks();
});

it('neither replaces nor ends what goes on between others', async () => {
  const { mama, papa, papas, evil } = await threePeople();
  papas.link.startLinkWith(mama.jid);
  await vi.waitFor(() => expect(phase()).toBe('in'), LIMIT);
  evil.say(mama.jid, 'hello', 'another', { open: true });
  expect(await evil.hear('deny')).toEqual({});
  here.link.acceptLinkSession();
  await vi.waitFor(() => expect(here.useDeskState.getState().open).toBe(true), LIMIT);
  const running = sid;
  for (const action of ['bye', 'deny', 'hello']) evil.say(mama.jid, action, running);
  evil.say(mama.jid, 'hello', 'oncemore');
  for (const _ of [1, 2]) expect(await evil.hear('deny')).toEqual({});
  // Nor may the user's own wish leave the visitor without the button that ends it.
  expect(here.link.startLinkByNumber(EVIL_NUMBER, PIN)).not.toBeNull();
  expect(here.useLinkSession.getState()).toMatchObject({ phase: 'up', peer: papa.jid });
});

it('opens no channel before the user has said yes, or the PIN was right', async () => {
  const { mama, evil } = await threePeople();
  const taken = vi.spyOn(RTCPeerConnection.prototype, 'setRemoteDescription');
  for (const [session, details] of [
    ['ringing', undefined],
    ['knocking', { open: true }],
  ] as const) {
    evil.say(mama.jid, 'hello', session, details);
    await vi.waitFor(() => expect(phase()).toBe(details ? 'pin' : 'in'), LIMIT);
    // Long enough for the own description to be there, which is made meanwhile.
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    for (const action of ['answer', 'offer']) evil.say(mama.jid, action, session, { sdp: 'v=0' });
    evil.say(mama.jid, 'bye', session);
    await vi.waitFor(() => expect(phase()).toBe('idle'), LIMIT);
  }
  expect(taken).not.toHaveBeenCalled();
  taken.mockRestore();
});

it('doesn’t let a PIN bring somebody back whom the user has just sent away', async () => {
  const { mama, papas } = await threePeople();
  papas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(here.useDeskState.getState().open).toBe(true), LIMIT);
  await here.link.endLinkSession();
  await vi.waitFor(() => expect(papas.useLinkSession.getState().phase).toBe('idle'), LIMIT);
  papas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(phase()).toBe('in'), LIMIT);
  here.link.acceptLinkSession();
  await vi.waitFor(() => expect(here.useDeskState.getState().open).toBe(true), LIMIT);
  // Nor does it help to write so much that nobody can press anything here.
  for (let line = 0; line < 300; line++) papas.link.sendDeskChat(`${line}`);
  await vi.waitFor(() => expect(papas.useLinkSession.getState().phase).toBe('idle'), LIMIT);
  papas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(phase()).toBe('in'), LIMIT);
});

it('doesn’t let a PIN give back the control that the user has taken away', async () => {
  const { mama, papas } = await threePeople();
  papas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(here.useDeskState.getState().open).toBe(true), LIMIT);
  await here.desk.setDeskControl(false);
  await papas.link.endLinkSession();
  await vi.waitFor(() => expect(phase()).toBe('idle'), LIMIT);
  papas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(phase()).toBe('in'), LIMIT);
});

it.each(['windows', 'web'])(
  'shows this computer to nobody without a question whose own the user wanted to see (%s)',
  async (kind) => {
    const { mama, papa, papas } = await threePeople();
    papas.becomeComputer();
    await papas.link.announceLinkCard(true);
    const isKnown = () => here.useLinkBook.getState().devices.some((one) => one.kind === 'windows');
    await vi.waitFor(() => expect(isKnown()).toBe(true), LIMIT);
    const called = makeEvil(papas);
    const number = papas.getLinkDeskId() ?? '';
    here.link.startLinkWith(papa.jid);
    await called.hear('find');
    called.say(mama.jid, 'card', 'cardannounce', {}, number);
    await called.hear('hello');
    if (kind === 'web') {
      called.say(mama.jid, 'accept', called.sid(), undefined, number, kind);
      await vi.waitFor(() => expect(phase()).toBe('idle'), LIMIT);
      here.link.startLinkWith(papa.jid);
      await vi.waitFor(() => expect(phase()).toBe('out'), LIMIT);
    }
    // As if both had called each other in the same moment.
    called.say(mama.jid, 'hello', '000000', undefined, number, kind);
    await vi.waitFor(() => expect(phase()).toBe('in'), LIMIT);
    here.link.denyLinkSession();
  },
);

it('neither answers nor rings without end', async () => {
  const { mama, evil } = await threePeople();
  const want = here.getLinkDeskId();
  let rings = 0;
  const stop = here.useLinkSession.subscribe((session) => {
    if (session.phase !== 'in') return;
    rings += 1;
    here.link.denyLinkSession();
  });
  for (let time = 0; time < 15; time++) evil.say(mama.jid, 'hello', `again${time}`);
  for (let time = 0; time < 60; time++) evil.say(mama.jid, 'find', `f${want}`, { want });
  evil.say(mama.jid, 'bye', 'lastword');
  await vi.waitFor(() => expect(sid).toBe('lastword'), LIMIT);
  stop();
  expect(rings).toBe(10);
  expect(evil.actions().length).toBeLessThanOrEqual(60);
});

it('sends a visitor away whom the user doesn’t let in any more', async () => {
  const { mama, papa, papas } = await threePeople();
  // Also who was called from here, and sees this computer.
  here.link.startLinkWith(papa.jid);
  await vi.waitFor(() => expect(papas.link.acceptLinkSession()).toBeNull(), LIMIT);
  await vi.waitFor(() => expect(here.useDeskState.getState().open).toBe(true), LIMIT);
  here.useSettings.getState().patch({ linkDeny: [papa.jid] });
  expect(phase()).toBe('idle');
  await vi.waitFor(() => expect(papas.useLinkSession.getState().phase).toBe('idle'), LIMIT);
  here.useSettings.getState().patch({ linkDeny: [] });

  papas.link.startLinkWith(mama.jid, PIN);
  await vi.waitFor(() => expect(here.useDeskState.getState().open).toBe(true), LIMIT);
  here.useSettings.getState().patch({ linkDeny: [papa.jid] });
  expect(phase()).toBe('idle');
  await vi.waitFor(() => expect(papas.useLinkSession.getState().phase).toBe('idle'), LIMIT);
  const refused = makeEvil(papas);
  refused.say(mama.jid, 'hello', 'again1', { open: true });
  expect(await refused.hear('deny')).toEqual({ why: 'closed' });
  here.useSettings.getState().patch({ linkDeny: [] });
  refused.say(mama.jid, 'hello', 'again2');
  await vi.waitFor(() => expect(phase()).toBe('in'), LIMIT);
  for (const { deviceId } of await omemoManager.listContactDevices(papa.jid)) {
    setDeviceTrust(papa.jid, deviceId, 'untrusted');
  }
  expect(phase()).toBe('idle');
});

it.each(['here', 'elsewhere'])(
  'lets nobody in again whom the user has taken off the list %s, and only the server has put back',
  async (place) => {
    const { server, mama, papa, papas } = await threePeople();
    const removed = makeEvil(papas);
    if (place === 'here') await removeFromRoster(papa.jid);
    else {
      const phone = await connectPeer(mama);
      const item = xml('item', { jid: papa.jid, subscription: 'remove' });
      await phone.iqCaller.request(
        xml('iq', { type: 'set' }, xml('query', { xmlns: ROSTER_NS }, item)),
      );
      await phone.stop();
    }
    await vi.waitFor(() => expect(here.contactOf(papa.jid)).toBeUndefined(), LIMIT);
    await server.addContacts(mama.user, [{ jid: papa.jid }]);
    await vi.waitFor(() => expect(here.contactOf(papa.jid)).toBeDefined(), LIMIT);
    removed.say(mama.jid, 'hello', 'again1', { open: true });
    expect(await removed.hear('deny')).toEqual({ why: 'closed' });
    here.useSettings.getState().patch({ linkDeny: [] });
  },
);

it('finds the owner of a number that somebody else has claimed', async () => {
  const { mama, papas, evil } = await threePeople();
  papas.becomeComputer();
  await papas.setLinkPin(PIN);
  const number = papas.getLinkDeskId() ?? '';
  const { devices } = here.useLinkBook.getState();
  here.useLinkBook.setState({ devices: devices.filter(({ id }) => id !== number) });
  evil.say(mama.jid, 'card', 'cardannounce', { open: true }, number);
  await vi.waitFor(() => expect(here.useLinkBook.getState().devices[0]?.id).toBe(number), LIMIT);

  here.link.startLinkByNumber(number, PIN);
  await evil.hear('find');
  // As if the two called each other: nobody is let in for that.
  evil.say(mama.jid, 'hello', '000000', undefined, number);
  expect(await evil.hear('deny')).toEqual({});
  evil.say(mama.jid, 'card', 'cardannounce', { open: true }, number);
  await vi.waitFor(() => expect(here.question()).toContain('«Сосед»'), LIMIT);
  here.answerQuestion(false);
  await vi.waitFor(() => expect(here.question()).toContain('«Папа»'), LIMIT);
  here.answerQuestion(true);
  await vi.waitFor(() => expect(here.useDeskState.getState().open).toBe(true), LIMIT);
  expect(evil.actions()).not.toContain('hello');
});

it('proves the PIN to no stolen phone that passes for its owner’s computer', async () => {
  const { mama, papa } = await householdAccounts(await startServer());
  const frames = await Promise.all([openDeviceFrame(), openDeviceFrame()]);
  const [computer, phone] = frames.map(({ client }) => client) as [Client, Client];
  computer.becomeComputer();
  await computer.setLinkPin(PIN);
  await Promise.all([computer.logIn(mama), phone.logIn(mama)]);
  await here.logIn(papa);
  await vi.waitFor(() => expect(here.useLinkBook.getState().devices).toHaveLength(2), LIMIT);
  const number = computer.getLinkDeskId() ?? '';
  await computer.leave();
  const { setTimeout: later } = window;
  vi.spyOn(window, 'setTimeout').mockImplementation(((action: () => void, ms?: number) =>
    later(action, ms === 12_000 ? 1_000 : ms)) as typeof setTimeout);
  const thief = makeEvil(phone);
  const claim = () => thief.say(papa.jid, 'card', 'cardannounce', { open: true }, number);
  const challenge = () => {
    const details = { iter: 150_000, salt: '0f'.repeat(16), nonce: 'ab'.repeat(16) };
    thief.say(papa.jid, 'challenge', thief.sid(), details, number);
  };
  const visit = async () => {
    expect(here.link.startLinkWith(mama.jid, PIN)).toBeNull();
    await thief.hear('find');
  };

  claim();
  thief.say(papa.jid, 'bye', 'lastword');
  await vi.waitFor(() => expect(sid).toBe('lastword'), LIMIT);
  const phases: string[] = [];
  const stop = here.useLinkSession.subscribe((session) => phases.push(session.phase));
  await visit();
  await thief.hear('hello');
  challenge();
  thief.say(papa.jid, 'deny', thief.sid(), undefined, number);
  await vi.waitFor(() => expect(phase()).toBe('idle'), LIMIT);
  stop();
  expect(phases).not.toContain('pin');

  // Only the user knows whether the computer has new keys.
  for (const isTrue of [false, true]) {
    await visit();
    claim();
    await vi.waitFor(() => expect(here.question()).toContain('не то устройство'), LIMIT);
    here.answerQuestion(isTrue);
    if (!isTrue) await vi.waitFor(() => expect(phase()).toBe('idle'), LIMIT);
  }
  await thief.hear('hello');
  challenge();
  await thief.hear('proof');
  vi.restoreAllMocks();
});

it('hears neither whom the user hasn’t asked to be a contact, nor a device that they refuse', async () => {
  const server = await startServer();
  const { mama, papa, stranger } = await householdAccounts(server);
  await server.addContacts(mama.user, [{ jid: stranger.jid, subscription: 'from' }]);
  await server.addContacts(stranger.user, [{ jid: mama.jid, subscription: 'to' }]);
  const frames = await Promise.all([openDeviceFrame(), openDeviceFrame()]);
  const [papas, strangers] = frames.map(({ client }) => client) as [Client, Client];
  await Promise.all([here.logIn(mama), papas.logIn(papa), strangers.logIn(stranger)]);
  // What the two have to say of themselves is said then.
  await vi.waitFor(() => {
    for (const { useLinkBook } of [here, papas]) {
      expect(useLinkBook.getState().devices).toHaveLength(1);
    }
  }, LIMIT);
  const trustPapa = async (level: 'blind' | 'untrusted') => {
    for (const { deviceId } of await omemoManager.listContactDevices(papa.jid)) {
      setDeviceTrust(papa.jid, deviceId, level);
    }
  };
  await trustPapa('untrusted');
  const evils = [strangers, papas].map(makeEvil);
  const want = here.getLinkDeskId();
  for (const evil of evils) {
    evil.say(mama.jid, 'find', `f${want}`, { want });
    evil.say(mama.jid, 'hello', 'unheard');
    evil.say(mama.jid, 'bye', 'lastword');
  }
  await vi.waitFor(() => expect(sid).toBe('lastword'), LIMIT);
  await trustPapa('blind');
  evils[1]?.say(mama.jid, 'hello', 'heard1');
  await vi.waitFor(() => expect(phase()).toBe('in'), LIMIT);
  expect(sid).toBe('heard1');
  expect(evils.map((evil) => evil.actions())).toEqual([[], []]);
});

async function threePeople() {
  const server = await startServer();
  const { mama, papa, stranger } = await householdAccounts(server);
  await server.addContacts(mama.user, [{ jid: stranger.jid, name: 'Сосед' }]);
  await server.addContacts(stranger.user, [{ jid: mama.jid }]);
  const frames = await Promise.all([openDeviceFrame(), openDeviceFrame()]);
  const [papas, evils] = frames.map(({ client }) => client) as [Client, Client];
  await here.setLinkPin(PIN);
  await Promise.all([here.logIn(mama), papas.logIn(papa), evils.logIn(stranger)]);
  await vi.waitFor(() => {
    for (const { useLinkBook } of [papas, evils]) {
      expect(useLinkBook.getState().devices).toHaveLength(1);
    }
  }, LIMIT);
  return { server, mama, papa, papas, evil: makeEvil(evils) };
}

/** Says whatever it likes, and hears what it is told. */
function makeEvil({ signalsPlan, sendControl }: Client) {
  const heard: XmlElement[] = [];
  const actionOf = (message: XmlElement) => message.getChild('link', NS.LINK)?.attrs.action;
  let last = '';
  signalsPlan.controls.link = (message) => {
    heard.push(message);
    last = message.getChild('link', NS.LINK)?.attrs.sid ?? '';
  };
  return {
    /** The session that was spoken of last. */
    sid: () => last,
    say(
      to: BareJid,
      action: string,
      sid: string,
      details?: object,
      id = EVIL_NUMBER,
      kind = 'windows',
    ): void {
      const attrs = { xmlns: NS.LINK, action, sid, id, kind, ts: serverNow() };
      const body = details && xml('body', null, utf8ToBase64(JSON.stringify(details)));
      void sendControl('link', to, 'chat', xml('link', attrs, body ?? null));
    },
    async hear(action: string): Promise<unknown> {
      const isIt = (message: XmlElement) => actionOf(message) === action;
      await vi.waitFor(() => expect(heard.some(isIt)).toBe(true), LIMIT);
      const [message] = heard.splice(heard.findIndex(isIt), 1);
      const body = message?.getChild('link', NS.LINK)?.getChildText('body');
      return body ? JSON.parse(atob(body)) : {};
    },
    actions: () => heard.map(actionOf),
  };
}

const phase = () => here.useLinkSession.getState().phase;
