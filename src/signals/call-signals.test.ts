import { beforeEach, expect, it, vi } from 'vitest';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { openEnvelope, sealEnvelope, transparentEncryption } from '../omemo/testing/encryption';
import { useSettings } from '../platform/settings';
import { createCallSignals } from './call-signals';
import { actAs, MAMA, OLYA, PAPA, ROOM } from './household.fixture';

const encryption = { ...transparentEncryption };
const supports = vi.fn(async () => true);
const signals = createCallSignals(encryption, { supports, now: () => 0 });

beforeEach(() => actAs(MAMA));

it('carries a call signal sealed, and opens it once', async () => {
  const sealed = await signals.seal(sessionInitiate());
  expect(String(sealed)).not.toContain('jingle');
  actAs(PAPA);
  const opened = await signals.open(arriving(sealed));
  expect(opened.getChild('jingle', NS.JINGLE)?.attrs).toMatchObject({ sid: 's1' });
  await expect(signals.open(arriving(sealed))).rejects.toThrow('replay');
  expect(await signals.reply(opened)).toBe(true);

  signals.deferReply(opened, Promise.resolve(sessionInitiate().getChildElements()[0]));
  const answer = String(await signals.reply(opened));
  expect(answer).toContain('encrypted');
  expect(answer).not.toContain('jingle');
});

it.each([
  { change: { recipient: 'olya@household.test' }, error: 'context' },
  { change: { sender: 'olya@household.test/tablet' }, error: 'context' },
  { change: { id: 'other' }, error: 'context' },
  { change: { issuedAt: 6 * 60_000 }, error: 'context' },
  { change: { sender: 'mama@household.test/tablet' }, error: 'context' },
  { change: { routeTo: 'papa@household.test/tablet' }, error: 'context' },
  {
    change: { jingle: { name: 'ping', attrs: {}, children: [] } },
    error: 'Invalid encrypted Jingle',
  },
])('refuses a signal with $change', async ({ change, error }) => {
  const sealed = await signals.seal(sessionInitiate());
  const call = sealed.getChildElements()[0] ?? sealed;
  const forged = sealEnvelope(call, { ...openEnvelope(call), ...change });
  actAs(PAPA);
  const iq = xml('iq', { ...sealed.attrs, from: MAMA }, forged);
  await expect(signals.open(iq)).rejects.toThrow(error);
});

it('sends nothing to a stranger, to an old client, or when encryption fails', async () => {
  await expect(signals.seal(sessionInitiate('x@other.test/a'))).rejects.toThrow('участника');
  const encrypt = vi.spyOn(encryption, 'encryptMessage').mockResolvedValueOnce(null);
  await expect(signals.seal(sessionInitiate())).rejects.toThrow('открытые данные');
  encrypt.mockRestore();

  actAs(PAPA);
  supports.mockClear();
  supports.mockResolvedValueOnce(false);
  const calls = [signals.seal(sessionInitiate(MAMA)), signals.seal(sessionInitiate(MAMA))];
  for (const call of calls) await expect(call).rejects.toThrow('обновите приложение');
  expect(supports).toHaveBeenCalledTimes(1);
  expect(await signals.seal(sessionInitiate(MAMA))).toBeDefined();
});

it('asks a client anew when the first question was lost', async () => {
  vi.useFakeTimers();
  const to = 'papa@household.test/tablet';
  supports.mockReturnValueOnce(new Promise(() => {}));
  const lost = signals.seal(sessionInitiate(to)).catch(() => 'lost');
  await vi.advanceTimersByTimeAsync(2_000);
  expect(await signals.seal(sessionInitiate(to))).toBeDefined();
  await vi.advanceTimersByTimeAsync(8_000);
  expect(await lost).toBe('lost');
  vi.useRealTimers();
});

it('learns of no device by a signal that doesn’t open', async () => {
  const sealed = await signals.seal(sessionInitiate());
  actAs(PAPA);
  useSettings.getState().patch({ omemoDeviceTrust: {} });
  vi.spyOn(encryption, 'decryptMessage').mockResolvedValueOnce(null);
  await expect(signals.open(arriving(sealed))).rejects.toThrow('authentication failed');
  expect(useSettings.getState().omemoDeviceTrust).toEqual({});
});

it('refuses a signal that could exhaust the other side', async () => {
  const content = Array.from({ length: 4000 }, () => xml('content'));
  await expect(signals.seal(sessionInitiate(PAPA, content))).rejects.toThrow('too large');
});

it('knows people in a room by who has the name now', async () => {
  useSession.getState().setMucOccupant(ROOM, 'Папа дома', true, bareJid(PAPA));
  const sealed = await signals.seal(sessionInitiate(`${ROOM}/Папа дома`));
  actAs(PAPA);
  goBy('Папа дома');
  // The room gives each request an id of its own.
  const iq = xml('iq', { type: 'set', id: 'r1', from: `${ROOM}/mama` }, ...sealed.children);
  const opening = signals.open(iq);
  goBy('papa 2');
  expect(await opening).toBeDefined();

  actAs(MAMA);
  await signals.seal(sessionInitiate(`${ROOM}/papa`));
  useSession.getState().setMucOccupant(ROOM, 'papa', true, bareJid('olya@household.test'));
  supports.mockResolvedValueOnce(false);
  await expect(signals.seal(sessionInitiate(`${ROOM}/papa`))).rejects.toThrow('обновите');
});

it('takes an answer only from the person who was asked', async () => {
  const to = `${ROOM}/papa`;
  const answerAs = (jid: string) => async () => {
    actAs(jid);
    const [accept] = sessionInitiate().getChildElements();
    const answer = xml('iq', { type: 'result', to: `${ROOM}/mama`, id: 'j1' }, accept);
    const sealed = await signals.seal(answer);
    actAs(MAMA);
    useSession.getState().setMucOccupant(ROOM, 'papa', true, bareJid(jid));
    return xml('iq', { type: 'result', id: 'j1', from: to }, ...sealed.children);
  };
  const answer = await signals.ask(sessionInitiate(to), answerAs(PAPA));
  expect(answer.getChild('jingle', NS.JINGLE)).toBeDefined();
  await expect(signals.ask(sessionInitiate(to), answerAs(OLYA))).rejects.toThrow('somebody else');
});

/** The own name in all rooms. */
function goBy(mucNick: string): void {
  const { contacts, setContacts } = useSession.getState();
  setContacts(contacts.map((room) => ({ ...room, mucNick })));
}

function sessionInitiate(to = PAPA, content: XmlElement[] = []): XmlElement {
  const attributes = { xmlns: NS.JINGLE, action: 'session-initiate', sid: 's1' };
  return xml('iq', { type: 'set', to, id: 'j1' }, xml('jingle', attributes, content));
}

function arriving(sealed: XmlElement): XmlElement {
  return xml('iq', { ...sealed.attrs, from: MAMA }, ...sealed.children);
}
