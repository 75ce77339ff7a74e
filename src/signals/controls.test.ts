import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { OF_MOMENT } from '../common/crypto-requests';
import { bareJid } from '../common/jid';
import {
  readRoomRecipients,
  saveRoomRecipients,
  unapprovedRoomMembers,
} from '../omemo/room-recipients';
import { startDevice } from '../omemo/testing/devices';
import { openEnvelope, sealEnvelope, transparentEncryption } from '../omemo/testing/encryption';
import type { XmppClient } from '../session/client';
import { setLocalJid, setXmpp } from '../session/runtime';
import { connectPeer, householdAccounts } from '../session/testing';
import { createSealedControls } from './controls';
import { actAs, MAMA, OLYA, OTHER_ROOM, PAPA, ROOM } from './household.fixture';

const CABIN_MOD_NS = 'urn:orvanta:cabin-mod:0';
const SIX_MINUTES_MS = 6 * 60_000;

let client: XmppClient;
beforeAll(async () => {
  client = await connectPeer((await householdAccounts()).mama);
  setXmpp(client);
});
afterAll(async () => {
  setXmpp(null);
  await client.stop();
});

let now = 0;
const controls = createSealedControls(transparentEncryption, () => now);
const reaction = () =>
  xml('reactions', { xmlns: NS.REACTIONS, id: 'm1' }, xml('reaction', {}, '👍'));
const music = () => xml('music', { xmlns: NS.MUSIC, track: '1' });
const propose = () => xml('propose', { xmlns: NS.JINGLE_MESSAGE, id: 'call-1' });

beforeEach(() => {
  now += 24 * 60 * 60_000;
  actAs(MAMA);
});

describe('a sealed control', () => {
  const CONTEXT = 'Control context does not match';

  it('arrives as it was sealed, once', async () => {
    const sent = await sendTo(PAPA, 'chat', 'call', propose());
    expect(String(sent)).not.toContain('propose');
    actAs('papa@household.test/tablet');
    // The server may name other devices than those that the call is between.
    const misled = { from: 'mama@household.test/phone', to: 'papa@household.test/tablet' };
    const opened = await controls.openControl(readdress(sent, misled));
    expect(opened).toMatchObject({ kind: 'call', sender: bareJid(MAMA), issuedAt: now });
    expect(opened?.message.getChild('propose', NS.JINGLE_MESSAGE)?.attrs.id).toBe('call-1');
    expect(opened?.message.attrs).toMatchObject({ from: MAMA, to: PAPA });
    await expect(controls.openControl(sent)).rejects.toThrow('Control replay rejected');
  });

  it('still tells of a call after a night', async () => {
    const sent = await sendTo(PAPA, 'chat', 'call', propose());
    now += 100 * SIX_MINUTES_MS;
    actAs(PAPA);
    expect(await controls.openControl(sent)).toMatchObject({
      issuedAt: now - 100 * SIX_MINUTES_MS,
    });
  });

  it.each([null, '-5', -1e20])(
    'tells of no call from a time that never was: %s',
    async (issuedAt) => {
      const sent = await sendTo(PAPA, 'chat', 'call', propose());
      actAs(PAPA);
      const forged = sealEnvelope(sent, { ...openEnvelope(sent), issuedAt });
      await expect(controls.openControl(forged)).rejects.toThrow(CONTEXT);
    },
  );

  it('reaches a room, but not its own sender', async () => {
    const sent = await sendTo(ROOM, 'groupchat', 'music', music());
    expect(await controls.openControl(sent)).toBeNull();
    actAs(PAPA);
    expect(
      (await controls.openControl(sent))?.message.getChild('music', NS.MUSIC)?.attrs.track,
    ).toBe('1');
  });

  it.each([
    { to: PAPA, type: 'chat' },
    { to: ROOM, type: 'groupchat' },
  ] as const)('tells the own devices of a reaction, however late: $type', async ({ to, type }) => {
    const sent = await sendTo(to, type, 'reactions', reaction());
    now += SIX_MINUTES_MS;
    actAs('mama@household.test/tablet');
    const opened = await controls.openControl(sent);
    expect(opened?.message.getChild('reactions')?.getChildText('reaction')).toBe('👍');
  });

  it('has its key kept for long only where the archive brings it again', async () => {
    const sealing = vi.spyOn(transparentEncryption, 'encryptMessage');
    const opening = vi.spyOn(transparentEncryption, 'decryptMessage');
    const song = await sendTo(ROOM, 'groupchat', 'music', music());
    const call = await sendTo(PAPA, 'chat', 'call', propose());
    actAs(PAPA);
    for (const sent of [song, call]) await controls.openControl(sent);
    expect(sealing.mock.calls.map(([, , options]) => options?.messageId)).toEqual([
      OF_MOMENT,
      undefined,
    ]);
    expect(opening.mock.calls.map(([, options]) => options?.isOfMoment)).toEqual([true, false]);
  });

  it('waits until the room has told, after a break, who is in it', async () => {
    const sent = await sendTo(ROOM, 'groupchat', 'music', music());
    actAs(PAPA);
    const { resetMucLive, setMucOccupant, setMucJoined } = useSession.getState();
    resetMucLive(ROOM);
    const opening = controls.openControl(sent);
    setMucOccupant(ROOM, 'papa', true, bareJid(PAPA));
    setMucJoined(ROOM, true);
    setMucOccupant(ROOM, 'mama', true, bareJid(MAMA));
    expect((await opening)?.message.getChild('music', NS.MUSIC)?.attrs.track).toBe('1');
  });

  const KIND = 'Control kind does not match';
  const muteRequest = { name: 'mute-request', attrs: { xmlns: CABIN_MOD_NS }, children: [] };
  const forgeries = [
    {
      name: 'after five minutes',
      error: CONTEXT,
      forge(sent: XmlElement) {
        now += SIX_MINUTES_MS;
        return sent;
      },
    },
    {
      name: 'in another room',
      error: CONTEXT,
      forge: (sent: XmlElement) => readdress(sent, { from: `${OTHER_ROOM}/mama` }),
    },
    {
      name: 'from another occupant',
      error: CONTEXT,
      forge: (sent: XmlElement) => readdress(sent, { from: `${ROOM}/olya` }),
    },
    {
      name: 'as a private message',
      error: CONTEXT,
      forge: (sent: XmlElement) => readdress(sent, { type: 'chat' }),
    },
    {
      name: 'with a child of another kind',
      error: KIND,
      forge: (sent: XmlElement) =>
        sealEnvelope(sent, { ...openEnvelope(sent), child: muteRequest }),
    },
  ];

  it.each(forgeries)('is refused $name', async ({ forge, error }) => {
    const sent = await sendTo(ROOM, 'groupchat', 'music', music());
    actAs(PAPA);
    await expect(controls.openControl(forge(sent))).rejects.toThrow(error);
  });

  it('stays here while the recipients are in doubt', async () => {
    const seal = (to: string, child: XmlElement) =>
      controls.sealControl('reactions', to, 'groupchat', child);
    await expect(seal(ROOM, music())).rejects.toThrow('Не удалось защитить действие');
    await expect(seal(PAPA, reaction())).rejects.toThrow('Не удалось проверить каюту');
    useSession.getState().setMucOccupant(ROOM, 'guest', true);
    await expect(seal(ROOM, reaction())).rejects.toThrow('Проверяем участников чата');
  });
});

it('opens once what another device has really encrypted, whatever time the server tells later', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(mama, 'phone');
  let desk = await startDevice(papa, 'desk');
  // The clock stands still, as that of a server may.
  const controlsOf = ({ manager }: typeof desk) => createSealedControls(manager, () => now);
  setLocalJid(`${mama.jid}/phone`);
  const seal = async (kind: 'call' | 'geo', child: XmlElement) => {
    const sealed = await controlsOf(phone).sealControl(kind, papa.jid, 'chat', child);
    return xml('message', { type: 'chat', from: mama.jid, to: papa.jid }, sealed);
  };
  const place = await seal('geo', xml('geo-pos', { xmlns: 'urn:orvanta:geo:0' }));
  const call = await seal('call', propose());

  setLocalJid(`${papa.jid}/desk`);
  const before = controlsOf(desk);
  // Copies may come together.
  const copies = await Promise.allSettled([before.openControl(place), before.openControl(place)]);
  expect(copies.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
  expect(await before.openControl(call)).toMatchObject({ isRepeated: false });
  await expect(before.openControl(call)).rejects.toThrow('Control replay rejected');

  await desk.stop();
  desk = await startDevice(papa, 'desk');
  const after = controlsOf(desk);
  await expect(after.openControl(place)).rejects.toThrow('Control replay rejected');
  // Nobody may have heard of the call.
  const again = await after.openControl(call);
  expect(again).toMatchObject({ isRepeated: true });
  expect(again?.message.getChild('propose', NS.JINGLE_MESSAGE)?.attrs.id).toBe('call-1');
  await Promise.all([phone.stop(), desk.stop()]);
});

it('keeps the people who may read a room in one form, and notices the others', () => {
  const [mama, papa, olya] = [bareJid(MAMA), bareJid(PAPA), bareJid(OLYA)];
  const stranger = bareJid('stranger@x.test');
  saveRoomRecipients(mama, ROOM, [papa, olya, papa]);
  expect(readRoomRecipients(mama, ROOM)).toEqual([olya, papa]);
  expect(unapprovedRoomMembers(mama, ROOM, [olya, papa, stranger, mama])).toEqual([stranger]);
  const tooMany = Array.from({ length: 257 }, (_, index) => bareJid(`user${index}@household.test`));
  expect(() => saveRoomRecipients(mama, ROOM, tooMany)).toThrow();
  expect(readRoomRecipients(mama, ROOM)).toEqual([olya, papa]);
});

async function sendTo(
  to: string,
  type: 'chat' | 'groupchat',
  kind: 'call' | 'music' | 'reactions',
  child: XmlElement,
): Promise<XmlElement> {
  const sealed = await controls.sealControl(kind, to, type, child);
  const from = type === 'groupchat' ? `${to}/mama` : MAMA;
  return xml('message', { type, to, from, id: 'c1' }, sealed);
}

function readdress(sent: XmlElement, attrs: Record<string, string>): XmlElement {
  return xml('message', { ...sent.attrs, ...attrs }, ...sent.children);
}
