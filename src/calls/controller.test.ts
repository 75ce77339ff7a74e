import { beforeEach, expect, it, vi } from 'vitest';
import { findContact } from '../chats/contact-list';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { callReportLines } from '../media/peer/report';
import { advanceMamSyncPoint } from '../messaging/archive/sync-point';
import { omemoManager } from '../omemo/manager';
import { nextConnection } from '../session/guard';
import { setLocalJid } from '../session/runtime';
import { callController } from './controller';
import { roomCallManager } from './group/manager';
import { createLateCalls } from './late-calls';
import { sendCallNotice } from './signals';

vi.mock('./signals', { spy: true });

const MAMA = bareJid('mama@household.test');
const BABA = bareJid('baba@household.test');

beforeEach(() => {
  vi.clearAllMocks();
  useSession.setState({ jid: bareJid('papa@household.test') });
  setLocalJid('papa@household.test/desk');
});

it('notes a missed call once, however often the server tells of it', () => {
  const { messagesWith, deleteMessageLocal } = useSession.getState();
  const tell = (ageMs: number) => {
    const calls = createLateCalls();
    calls.add('call-1', MAMA, ageMs);
    calls.settle('call-1', MAMA, 'retract');
  };
  tell(60_000);
  tell(90_000);
  expect(messagesWith(MAMA)).toMatchObject([{ callEvent: 'missed' }]);
  deleteMessageLocal(MAMA, 'callev-call-1');
  tell(120_000);
  expect(messagesWith(MAMA)).toEqual([]);
});

it('has one line for somebody who rings again and again while nobody looks', () => {
  const { messagesWith } = useSession.getState();
  const tell = (id: string) => {
    const calls = createLateCalls();
    calls.add(id, BABA, 0);
    calls.settle(id, BABA, 'retract');
  };
  for (const id of ['one', 'two', 'three', 'one', 'three']) tell(id);
  expect(messagesWith(BABA)).toMatchObject([{ body: '📞 Пропущенные звонки: 3' }]);
  expect(findContact(useSession.getState().contacts, BABA)?.unread).toBe(1);
});

it('lets no caller say that he called before the last that was heard', async () => {
  nextConnection();
  const lastTs = Date.now() - 5_000;
  await advanceMamSyncPoint({ lastTs });
  const calls = createLateCalls();
  calls.add('call-2', MAMA, 3_600_000);
  calls.settle('call-2', MAMA, 'retract');
  expect(useSession.getState().messagesWith(MAMA).at(-1)).toMatchObject({ ts: lastTs });
});

it('lets no stranger write into the report of a call', () => {
  const jingle = xml('jingle', { xmlns: NS.JINGLE, action: 'session-initiate', sid: 's1' });
  const from = 'stranger@household.test/phone';
  expect(callController.handleIq(xml('iq', { type: 'set', from }, jingle))).toBe(false);
  expect(callReportLines()).toEqual([]);
});

it('lets others ring when nobody has answered the first, who rings again and again', () => {
  const baba = bareJid('baba@household.test');
  const contacts = [MAMA, baba].map((jid) => ({ jid, name: jid, subscription: 'both' as const }));
  useSession.setState({ contacts });
  const tell = (from: string, signal: string, id: string) => {
    const element = xml(signal, { xmlns: NS.JINGLE_MESSAGE, id });
    callController.handleMessage(
      xml('message', { type: 'chat', from: `${from}/phone` }, element),
      0,
    );
    return callController.current?.id;
  };
  expect(tell(MAMA, 'propose', 'first')).toBe('first');
  expect(tell(baba, 'propose', 'other')).toBe('first');
  expect(tell(MAMA, 'retract', 'first')).toBeUndefined();
  expect(tell(MAMA, 'propose', 'again')).toBe('again');
  expect(tell(baba, 'propose', 'another')).toBe('another');
  expect(tell(MAMA, 'propose', 'once more')).toBe('another');
  const { calls } = vi.mocked(sendCallNotice).mock;
  const busy = calls.flatMap(([, signal, id]) => (signal === 'busy' ? id : []));
  expect(busy).toEqual(['other', 'once more']);
  tell(baba, 'retract', 'another');

  // He may say that he was answered elsewhere, and then has rung in vain all the same.
  const ends: (string | undefined)[] = [];
  const stop = callController.on((event) => {
    if (event.type === 'state' && event.session.error) ends.push(event.session.error);
  });
  tell(MAMA, 'propose', 'lie');
  tell(MAMA, 'accept', 'lie');
  tell(MAMA, 'propose', 'more');
  expect(tell(baba, 'propose', 'patient')).toBe('patient');
  tell(baba, 'retract', 'patient');
  // Whoever was answered on another device hasn't.
  tell(MAMA, 'propose', 'taken');
  tell('papa@household.test', 'accept', 'taken');
  stop();
  const elsewhere = 'Ответили на другом устройстве';
  expect(ends.filter((text) => text?.startsWith(elsewhere))).toEqual([
    `${elsewhere} – со слов собеседника`,
    elsewhere,
  ]);
  expect(tell(MAMA, 'propose', 'forgot something')).toBe('forgot something');
  expect(tell(baba, 'propose', 'later')).toBe('forgot something');
  tell(MAMA, 'retract', 'forgot something');
});

it('neither calls nor rings in a browser that can’t, and tells of the call that was missed', async () => {
  vi.stubGlobal('RTCPeerConnection', undefined);
  useSession.setState({ contacts: [{ jid: MAMA, name: 'Мама', subscription: 'both' }] });
  const tell = (signal: string) => {
    const element = xml(signal, { xmlns: NS.JINGLE_MESSAGE, id: 'unheard' });
    callController.handleMessage(xml('message', { from: `${MAMA}/phone` }, element), 0);
  };
  const unable = { code: 'calls_unsupported' };
  await expect(callController.startOutgoing(MAMA, ['audio'])).rejects.toMatchObject(unable);
  await expect(roomCallManager.join(MAMA)).rejects.toMatchObject(unable);
  tell('propose');
  expect(callController.current).toBeNull();
  tell('retract');
  expect(useSession.getState().messagesWith(MAMA).at(-1)).toMatchObject({ callEvent: 'missed' });
  // His other devices go on ringing.
  expect(sendCallNotice).not.toHaveBeenCalled();
  vi.unstubAllGlobals();
});

it('asks whoever called before a restart whether he still does, and rings only then', async () => {
  vi.spyOn(omemoManager, 'whenReady').mockResolvedValue(true);
  useSession.setState({ contacts: [{ jid: MAMA, name: 'Мама', subscription: 'both' }] });
  const tell = (signal: string, isRepeated: boolean) => {
    const element = xml(signal, { xmlns: NS.JINGLE_MESSAGE, id: 'cut off' });
    callController.handleMessage(
      xml('message', { from: `${MAMA}/phone` }, element),
      0,
      1,
      isRepeated,
    );
    return callController.current?.state;
  };
  expect(tell('propose', true)).toBeUndefined();
  await vi.waitFor(() => {
    expect(sendCallNotice).toHaveBeenCalledWith(`${MAMA}/phone`, 'request', 'cut off');
  });
  expect(tell('propose', false)).toBe('ringing');
  tell('retract', false);
});

it('lets only the device that is in the call hang up', () => {
  useSession.setState({ contacts: [{ jid: MAMA, name: 'Мама', subscription: 'both' }] });
  const tell = (device: string, signal: string) => {
    const element = xml(signal, { xmlns: NS.JINGLE_MESSAGE, id: 'call-1' });
    const from = `${MAMA}/${device}`;
    callController.handleMessage(xml('message', { type: 'chat', from }, element), 0);
    return callController.current?.state;
  };
  expect(tell('phone', 'propose')).toBe('ringing');
  void callController.acceptIncoming();
  expect(tell('tablet', 'finish')).toBe('connecting');
  expect(tell('phone', 'finish')).toBeUndefined();
});

it('tells only contacts that this device is there', () => {
  useSession.setState({ contacts: [{ jid: MAMA, name: 'Мама', subscription: 'both' }] });
  for (const from of ['stranger@household.test/phone', `${MAMA}/phone`]) {
    const proceed = xml('proceed', { xmlns: NS.JINGLE_MESSAGE, id: 'over' });
    callController.handleMessage(xml('message', { type: 'chat', from }, proceed), 0);
  }
  const told = vi.mocked(sendCallNotice).mock.calls;
  expect(told).toEqual([[`${MAMA}/phone`, 'finish', 'over']]);
});
