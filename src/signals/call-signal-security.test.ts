import { expect, it, vi } from 'vitest';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { bareJid } from '../common/jid';
import { openEnvelope, sealEnvelope, transparentEncryption } from '../omemo/testing/encryption';
import { CallSignalSecurity } from './call-signal-security';

const MAMA = 'mama@household.test/desk';
const PAPA = 'papa@household.test/phone';
const ROOM = 'family@groups.household.test';

it('carries a call signal sealed, and opens it once', async () => {
  const { mama, papa } = makeCallers();
  const sealed = await mama.security.seal(sessionInitiate());
  expect(String(sealed)).not.toContain('jingle');
  const opened = await papa.security.open(arriving(sealed, MAMA));
  expect(opened.getChild('jingle', NS.JINGLE)?.attrs).toMatchObject({ sid: 's1' });
  expect(papa.security.isAuthenticated(opened)).toBe(true);
  await expect(papa.security.open(arriving(sealed, MAMA))).rejects.toThrow('replay');

  const answer = xml('error', { type: 'cancel' });
  papa.security.deferReply(opened, Promise.resolve(answer));
  expect(await papa.security.reply(opened)).toBe(answer);
  expect(() => papa.security.deferReply(sealed, Promise.resolve(true))).toThrow('Unauthenticated');
});

it.each([
  { change: { recipient: 'olya@household.test' }, error: 'context' },
  { change: { sender: 'olya@household.test/tablet' }, error: 'context' },
  { change: { id: 'other' }, error: 'context' },
  { change: { issuedAt: 6 * 60_000 }, error: 'context' },
  { change: { routeTo: 'olya@household.test/tablet' }, error: 'recipient' },
  {
    change: { jingle: { name: 'ping', attrs: {}, children: [] } },
    error: 'Invalid encrypted Jingle',
  },
])('refuses a signal with $change', async ({ change, error }) => {
  const { mama, papa } = makeCallers();
  const sealed = await mama.security.seal(sessionInitiate());
  const call = sealed.getChildElements()[0] ?? sealed;
  const forged = sealEnvelope(call, { ...openEnvelope(call), ...change });
  const iq = xml('iq', { ...sealed.attrs, from: MAMA }, forged);
  await expect(papa.security.open(iq)).rejects.toThrow(error);
});

it('sends nothing to a stranger, to an old client, or when encryption fails', async () => {
  const { mama } = makeCallers();
  await expect(mama.security.seal(sessionInitiate('x@other.test/a'))).rejects.toThrow('участника');
  mama.env.encrypt.mockRejectedValueOnce(new Error('no keys'));
  await expect(mama.security.seal(sessionInitiate())).rejects.toThrow('открытые данные');

  const { mama: caller } = makeCallers();
  caller.env.supports.mockResolvedValue(false);
  const calls = [caller.security.seal(sessionInitiate()), caller.security.seal(sessionInitiate())];
  for (const call of calls) await expect(call).rejects.toThrow('обновите приложение');
  expect(caller.env.supports).toHaveBeenCalledTimes(1);

  const acknowledgement = xml('iq', { type: 'result', to: PAPA, id: '1' });
  expect(String(await mama.security.seal(acknowledgement))).toBe(String(acknowledgement));
});

it('refuses a signal that could exhaust the other side', async () => {
  const { mama } = makeCallers();
  const content = Array.from({ length: 4000 }, () => xml('content'));
  await expect(mama.security.seal(sessionInitiate(PAPA, content))).rejects.toThrow('too large');
});

it('knows people in a room by who has the name now', async () => {
  const { mama, papa } = makeCallers();
  const people: Record<string, string> = { [`${ROOM}/m`]: MAMA, [`${ROOM}/p`]: PAPA };
  let papasRoute = `${ROOM}/p`;
  for (const { env } of [mama, papa]) env.peerIdentity = (jid) => people[jid] ?? null;
  papa.env.localRoomRoute = () => papasRoute;
  papa.env.decrypt = (message) => {
    papasRoute = `${ROOM}/p 2`;
    return transparentEncryption.decryptMessage(message);
  };
  const sealed = await mama.security.seal(sessionInitiate(`${ROOM}/p`));
  const passedOn = xml('iq', { type: 'set', id: 'of the room' }, ...sealed.children);
  expect(await papa.security.open(arriving(passedOn, `${ROOM}/m`))).toBeDefined();

  people[`${ROOM}/p`] = 'olya@household.test';
  mama.env.supports.mockResolvedValue(false);
  await expect(mama.security.seal(sessionInitiate(`${ROOM}/p`))).rejects.toThrow('обновите');
});

function makeCallers() {
  return { mama: makeCaller(MAMA), papa: makeCaller(PAPA) };
}

function makeCaller(jid: string) {
  const env = {
    localJid: () => jid,
    peerIdentity: (peer: string): string | null =>
      peer.includes('@household.test') ? bareJid(peer) : null,
    localRoomRoute: (): string | null => null,
    now: () => 0,
    nonce: () => crypto.randomUUID(),
    supports: vi.fn(async () => true),
    encrypt: vi.fn(transparentEncryption.encryptMessage),
    decrypt: transparentEncryption.decryptMessage,
  };
  return { env, security: new CallSignalSecurity(env) };
}

function sessionInitiate(to = PAPA, content: XmlElement[] = []): XmlElement {
  const jingle = xml(
    'jingle',
    { xmlns: NS.JINGLE, action: 'session-initiate', sid: 's1' },
    content,
  );
  return xml('iq', { type: 'set', to, id: 'j1' }, jingle);
}

function arriving(sealed: XmlElement, from: string): XmlElement {
  return xml('iq', { ...sealed.attrs, from }, ...sealed.children);
}
