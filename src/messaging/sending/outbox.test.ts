import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { currentAccount } from '../../chats/account';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { Failure } from '../../platform/failure';
import { setXmpp, type XmppClient } from '../../session/runtime';
import { UploadError } from '../files/upload-error';
import { createTextOutbox, type Sending, useTextOutbox } from './outbox';
import { checkLink, loadOutbox, needsUpload, type OutgoingMessage } from './outbox-items';
import { forgetSendProgress, useSendProgress } from './send-progress';
import { splitText } from './split-text';

const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');
const CLARA = bareJid('clara@household.test');
const ROOM = bareJid('family@groups.household.test');

const text = (id: string, fields: Partial<OutgoingMessage> = {}): OutgoingMessage => ({
  id,
  to: PEER,
  body: `text ${id}`,
  ts: Number(id),
  ...fields,
});

const photo = (id: string): OutgoingMessage =>
  text(id, { body: '', file: { name: 'a.png', mime: 'image/png', kind: 'image', size: 1 } });

/** The server, which the test breaks, mends and listens to. */
function makeServer() {
  const line = { error: '', isRoomReady: true };
  const tries: string[] = [];
  const sent: string[] = [];
  const sentBodies: string[] = [];
  const forgotten: string[] = [];
  const taken: ((isTaken: boolean) => void)[] = [];
  const uploads: { id: string; signal: AbortSignal; end(error?: Error): void }[] = [];
  const sending: Sending = {
    async transmit(item) {
      tries.push(item.id);
      if (line.error) throw new Failure('explained', line.error);
      checkLink(item);
      sent.push(item.id);
      sentBodies.push(item.body);
      return { isTaken: new Promise((resolve) => taken.push(resolve)) };
    },
    upload({ id }, signal) {
      return new Promise((resolve, reject) => {
        const end = (error?: Error) => (error ? reject(error) : resolve({ body: `link to ${id}` }));
        uploads.push({ id, signal, end });
      });
    },
    forgetFile: (id) => forgotten.push(id),
    mustWait: (item) => item.to === ROOM && !line.isRoomReady,
    canWait: (item) => item.to === ROOM || needsUpload(item),
  };
  return { line, sending, tries, sent, sentBodies, forgotten, taken, uploads };
}

/** The outbox of whoever is logged in, as it is after a start. */
function makeOutbox() {
  const server = makeServer();
  const outbox = createTextOutbox(currentAccount(), server.sending);
  const unfollow = useSession.subscribe(outbox.follow);
  outbox.follow();
  ends.push(unfollow, outbox.stop);
  return { outbox, ...server };
}

const ends: (() => void)[] = [];
const logIn = (account = ME) => useSession.getState().setConnecting(account);
const goOnline = () => useSession.getState().setOnline(`${currentAccount().jid}/desk`);
const goOffline = () => useSession.getState().setReconnecting();

const phase = (id: string) => useTextOutbox.getState().phase[id];
const queued = () => Object.keys(useTextOutbox.getState().phase);

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers();
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  setXmpp({} as XmppClient);
  logIn();
});
afterEach(() => {
  for (const end of ends.splice(0)) end();
  useSession.getState().reset();
  setXmpp(null);
  vi.useRealTimers();
});

it('sends what was written offline soon after the line is back, in order', async () => {
  const { outbox, sent } = makeOutbox();
  outbox.enqueue(text('2'));
  outbox.enqueue(text('1'));
  await outbox.flush();
  expect(phase('1')).toBe('waiting');
  goOnline();
  await vi.advanceTimersByTimeAsync(899);
  expect(sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(sent).toEqual(['1', '2']);
  expect(queued()).toEqual([]);
});

it('leaves the texts that wait in another tab where they are stored', async () => {
  const tabs = [makeOutbox(), makeOutbox()] as const;
  tabs[0].outbox.enqueue(text('1'));
  tabs[1].outbox.enqueue(text('2'));
  tabs[1].outbox.enqueue(text('3'));
  tabs[1].outbox.drop('3');
  goOnline();
  await tabs[0].outbox.flush();
  tabs[0].taken[0]?.(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(loadOutbox(ME).map(({ id }) => id)).toEqual(['2']);
});

it('holds a text back while it is changed, and knows whether others may have it', async () => {
  const { outbox, sentBodies, taken } = makeOutbox();
  const change = (body: string) =>
    outbox.hold('1', async (hasLeft) => {
      await vi.advanceTimersByTimeAsync(2000);
      outbox.reword('1', body);
      return hasLeft;
    });
  outbox.enqueue(text('1'));
  goOnline();
  expect(await change('changed')).toBe(false);
  await vi.advanceTimersByTimeAsync(0);
  expect(sentBodies).toEqual(['changed']);

  goOffline();
  taken[0]?.(false);
  await vi.advanceTimersByTimeAsync(0);
  goOnline();
  expect(await change('changed again')).toBe(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(sentBodies).toEqual(['changed', 'changed again']);
  expect(await change('and again')).toBe(true);
});

it('gives up a text that breaks the line three times in a row, and no other', async () => {
  const first = makeOutbox();
  for (const id of ['1', '2', '3'])
    first.outbox.enqueue(text(id, { to: bareJid(`${id}@household.test`) }));
  /** The server hangs up on the second text, before it has confirmed the one that came with it. */
  async function hangUp({ sent, taken }: ReturnType<typeof makeOutbox>): Promise<void> {
    goOnline();
    for (let seconds = 0; seconds < 6; seconds++) {
      await vi.advanceTimersByTimeAsync(1000);
      const isBroken = sent.splice(0).includes('2');
      if (isBroken) goOffline();
      for (const settle of taken.splice(0)) settle(!isBroken);
      await vi.advanceTimersByTimeAsync(0);
      if (isBroken) return;
    }
  }
  await hangUp(first);
  await hangUp(first);
  first.outbox.stop();
  const next = makeOutbox();
  await hangUp(next);
  await hangUp(next);
  expect(queued()).toEqual(['2']);
  expect(phase('2')).toBe('failed');
});

it.each([
  ['no short text', 'Да', 4, 'waiting'],
  ['a long one', 'Да'.repeat(5000), 3, 'failed'],
])('blames %s for a line that goes ten seconds later', async (_text, body, times, end) => {
  const { outbox, sent, taken } = makeOutbox();
  outbox.enqueue(text('1', { body }));
  for (let time = 0; time < 4; time++) {
    goOnline();
    await vi.advanceTimersByTimeAsync(10_000);
    goOffline();
    taken.pop()?.(false);
    await vi.advanceTimersByTimeAsync(0);
  }
  expect([sent.length, phase('1')]).toEqual([times, end]);
});

it('sends again under the same id what the server did not take', async () => {
  const { outbox, sent, taken } = makeOutbox();
  goOnline();
  for (const id of ['1', '2', '3']) outbox.enqueue(text(id));
  await outbox.flush();
  expect(queued()).toEqual([]);
  taken[0]?.(true);
  await vi.advanceTimersByTimeAsync(0);

  // The program ends here, and the next one finds what nobody confirmed.
  outbox.stop();
  const next = makeOutbox();
  expect(queued()).toEqual(['2', '3']);
  goOnline();
  await next.outbox.flush();
  expect(next.sent).toEqual(['2', '3']);

  next.outbox.enqueue(text('4'));
  goOffline();
  expect(next.outbox.drop('2')).toBe('none');
  for (const settle of next.taken) settle(false);
  await vi.advanceTimersByTimeAsync(0);
  goOnline();
  await vi.advanceTimersByTimeAsync(1500);
  expect(next.sent).toEqual(['2', '3', '3', '4']);
  for (const settle of next.taken) settle(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(localStorage.getItem(`orvanta.textOutbox.${ME}`)).toBeNull();
  expect(sent).toEqual(['1', '2', '3']);
});

it('puts no more on the line than the server keeps up with', async () => {
  const { outbox, sent, taken } = makeOutbox();
  for (let id = 1; id <= 30; id++) outbox.enqueue(text(`${id}`));
  goOnline();
  await vi.advanceTimersByTimeAsync(1500);
  expect(sent).toHaveLength(20);
  for (const settle of taken) settle(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toHaveLength(30);
});

it('tries six times, holds back later texts of the chat, and then says so', async () => {
  const { outbox, line, tries, sent } = makeOutbox();
  line.error = 'нет ключей';
  goOnline();
  outbox.enqueue(text('1'));
  await outbox.flush();
  expect(phase('1')).toBe('retrying');
  line.error = '';
  outbox.enqueue(text('2'));
  outbox.enqueue(text('3', { to: bareJid('clara@household.test') }));
  await outbox.flush();
  expect(sent).toEqual(['3']);
  line.error = 'нет ключей';
  await vi.advanceTimersByTimeAsync(61_999);
  expect(phase('1')).toBe('retrying');
  await vi.advanceTimersByTimeAsync(1);
  expect(tries).toEqual(['1', '3', '1', '1', '1', '1', '1', '2']);
  expect(phase('2')).toBe('failed');
  expect(phase('1')).toBe('failed');

  line.error = '';
  outbox.retryNow('1');
  await outbox.flush();
  expect(sent).toEqual(['3', '1']);
});

it('keeps a text for a room until everybody there can be reached', async () => {
  const { outbox, line, sent } = makeOutbox();
  line.error = 'нет устройств';
  goOnline();
  outbox.enqueue(text('1', { to: ROOM }));
  await outbox.flush();
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(phase('1')).toBe('retrying');
  line.error = '';
  await vi.advanceTimersByTimeAsync(120_000);
  expect(sent).toEqual(['1']);
});

it('counts no attempt that a broken line ended, nor one before the room is joined', async () => {
  const { outbox, line, sent } = makeOutbox();
  line.isRoomReady = false;
  goOnline();
  outbox.enqueue(text('1', { to: ROOM }));
  outbox.enqueue(text('2'));
  await outbox.flush();
  expect(sent).toEqual(['2']);
  Object.assign(line, { isRoomReady: true, error: 'Нет связи с сервером' });
  const flushed = outbox.flush();
  goOffline();
  await flushed;
  expect(outbox.find('1')).toMatchObject({ phase: 'waiting', attempts: 0 });
  line.error = '';
  goOnline();
  await vi.advanceTimersByTimeAsync(1500);
  expect(sent).toEqual(['2', '1']);
});

it('keeps the texts of each account apart', async () => {
  makeOutbox().outbox.enqueue(text('1'));
  for (const end of ends.splice(0)) end();
  logIn(CLARA);
  const claras = makeOutbox();
  goOnline();
  await vi.advanceTimersByTimeAsync(1500);
  expect([claras.sent, queued()]).toEqual([[], []]);
  for (const end of ends.splice(0)) end();
  logIn();
  const { sent } = makeOutbox();
  goOnline();
  await vi.advanceTimersByTimeAsync(1500);
  expect(sent).toEqual(['1']);
});

it('drops texts one by one, by chat or all at once', () => {
  const { outbox } = makeOutbox();
  for (const id of ['1', '2', '3']) outbox.enqueue(text(id, { to: id === '3' ? ROOM : PEER }));
  expect([outbox.drop('1'), outbox.drop('1')]).toEqual(['queued', 'none']);
  expect(outbox.dropChat(PEER)).toBe(1);
  expect(outbox.giveUp('')).toHaveLength(1);
  expect(localStorage.getItem(`orvanta.textOutbox.${ME}`)).toBeNull();
});

it('uploads a file once, in its place among the texts, and lets other chats pass', async () => {
  const { outbox, line, sent, sentBodies, forgotten, taken, uploads } = makeOutbox();
  outbox.enqueue(photo('1'));
  outbox.enqueue(text('2'));
  outbox.enqueue(text('3', { to: ROOM }));
  goOnline();
  await outbox.flush();
  expect([sent, phase('1'), phase('2')]).toEqual([['3'], 'inflight', 'waiting']);

  // The line breaks during the upload, which goes on, and then the keys are missing for a while.
  goOffline();
  uploads[0]?.end();
  await vi.advanceTimersByTimeAsync(0);
  line.error = 'нет ключей';
  goOnline();
  await vi.advanceTimersByTimeAsync(10_000);
  line.error = '';
  await vi.advanceTimersByTimeAsync(20_000);
  expect(sentBodies).toEqual(['text 3', 'link to 1', 'text 2']);
  expect([uploads.length, forgotten.length]).toEqual([1, 0]);
  for (const settle of taken) settle(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(forgotten).toEqual(['1']);
});

it('goes on trying an upload, behind which texts wait for a moment and files for good', async () => {
  const { outbox, sentBodies, uploads } = makeOutbox();
  goOnline();
  for (const message of [photo('1'), photo('2'), text('3')]) outbox.enqueue(message);
  const failUploads = async (seconds: number) => {
    for (; seconds > 0; seconds--) {
      for (const upload of uploads.splice(0))
        upload.end(new Failure('explained', 'сеть оборвалась'));
      await vi.advanceTimersByTimeAsync(1000);
    }
  };
  void outbox.flush();
  await failUploads(14);
  expect(sentBodies).toEqual([]);
  await failUploads(600);
  expect(sentBodies).toEqual(['text 3']);
  expect(phase('1')).toBe('retrying');
  await vi.advanceTimersByTimeAsync(120_000);
  for (const id of ['1', '2']) {
    expect(uploads.map((upload) => upload.id)).toEqual([id]);
    uploads.splice(0)[0]?.end();
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(sentBodies).toEqual(['text 3', 'link to 1', 'link to 2']);

  outbox.enqueue(photo('4'));
  void outbox.flush();
  uploads[0]?.end(new UploadError('слишком большой', true));
  await vi.advanceTimersByTimeAsync(0);
  expect(phase('4')).toBe('failed');

  // The server has had enough of large files for today, and takes the small one.
  for (const message of [photo('5'), photo('6')]) outbox.enqueue(message);
  await outbox.flush();
  uploads[1]?.end(new UploadError('завтра', false, true));
  await vi.advanceTimersByTimeAsync(0);
  uploads[2]?.end();
  await vi.advanceTimersByTimeAsync(0);
  expect([sentBodies.at(-1), phase('5')]).toEqual(['link to 6', 'retrying']);
});

it('lets texts pass a long film, but neither a caption its photo nor the film what comes after', async () => {
  const { outbox, sentBodies, uploads } = makeOutbox();
  outbox.enqueue(photo('1'));
  outbox.enqueue(text('2'));
  await vi.advanceTimersByTimeAsync(60_000);
  goOnline();
  await vi.advanceTimersByTimeAsync(14_000);
  uploads[0]?.end();
  await vi.advanceTimersByTimeAsync(0);
  expect(sentBodies).toEqual(['link to 1', 'text 2']);

  for (const message of [photo('3'), text('4'), photo('5'), text('6')]) outbox.enqueue(message);
  void outbox.flush();
  await vi.advanceTimersByTimeAsync(16_000);
  expect(sentBodies.slice(2)).toEqual(['text 4', 'text 6']);
  for (const at of [1, 2]) {
    uploads[at]?.end();
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(sentBodies.slice(4)).toEqual(['link to 3', 'link to 5']);
});

it('stops an upload with its message or account, and keeps the file of who logs out', async () => {
  let { outbox, forgotten, taken, uploads } = makeOutbox();
  goOnline();
  const start = async (id: string) => {
    outbox.enqueue(photo(id));
    await outbox.flush();
    return uploads.at(-1)?.signal;
  };
  const deleted = await start('1');
  const hasLeft = outbox.hold('1', async (wasSent) => {
    outbox.drop('1');
    return wasSent;
  });
  expect([await hasLeft, deleted?.aborted]).toEqual([false, true]);
  expect(forgotten).toEqual(['1']);

  const left = await start('2');
  outbox.stop();
  expect([left?.aborted, queued()]).toEqual([true, []]);
  ({ outbox, forgotten, taken, uploads } = makeOutbox());
  await outbox.flush();
  outbox.giveUp('вышли');
  outbox.stop();
  ({ outbox, forgotten, taken, uploads } = makeOutbox());
  expect([phase('2'), outbox.find('2')?.error]).toEqual(['failed', 'вышли']);
  await outbox.flush();
  expect(uploads).toEqual([]);
  outbox.giveUp('вышли');
  expect(forgotten).toEqual(['2']);

  await start('3');
  uploads.at(-1)?.end();
  await vi.advanceTimersByTimeAsync(0);
  outbox.giveUp('вышли');
  goOffline();
  taken[0]?.(false);
  await vi.advanceTimersByTimeAsync(0);
  expect(phase('3')).toBe('failed');
});

it('uploads a file anew that the server may have deleted before anybody could have its link', async () => {
  const { outbox, line, sentBodies, uploads } = makeOutbox();
  line.error = 'нет устройств';
  goOnline();
  outbox.enqueue({ ...photo('1'), to: ROOM });
  await outbox.flush();
  uploads[0]?.end();
  await vi.advanceTimersByTimeAsync(25 * 60 * 60_000);
  line.error = '';
  await vi.advanceTimersByTimeAsync(120_000);
  expect([sentBodies, uploads.length]).toEqual([[], 2]);
  uploads[1]?.end();
  await vi.advanceTimersByTimeAsync(0);
  expect(sentBodies).toEqual(['link to 1']);
});

it('reads stored texts as far as they are whole', () => {
  const stored = [text('1'), { ...text('2'), ts: '2' }, null, { ...text('3'), failed: true }];
  localStorage.setItem(`orvanta.textOutbox.${ME}`, JSON.stringify(stored));
  makeOutbox();
  expect(useTextOutbox.getState().phase).toEqual({ 1: 'waiting', 3: 'failed' });
});

it('splits a long text without losing a letter', () => {
  const long = 'слово '.repeat(30) + '😀'.repeat(50);
  const parts = splitText(long, 81);
  expect(parts.join('')).toBe(long);
  const bytes = (part: string) => new TextEncoder().encode(part).length;
  expect(parts.every((part) => bytes(part) <= 81 && !/^[\uDC00-\uDFFF]/.test(part))).toBe(true);
  expect(parts[0]).toMatch(/ $/);
});

it('follows the last text of a chat until it is sent or has failed', () => {
  const progress = () => useSendProgress.getState();
  const entry = () => progress().byChat[PEER];
  progress().addLog(PEER, 'никто не отправляет');
  progress().finishError(PEER, 'нет связи');
  expect(entry()).toBeUndefined();

  progress().startSend(bareJid(`${PEER}/phone`), 'm1');
  for (let line = 0; line < 30; line++) progress().addLog(PEER, String(line));
  expect(entry()?.logs).toHaveLength(26);
  progress().finishSuccess(PEER);
  vi.advanceTimersByTime(1000);
  progress().startSend(PEER);
  expect(entry()?.logs).toHaveLength(16);
  progress().finishError(PEER, 'нет связи');
  vi.advanceTimersByTime(5000);
  expect(entry()).toMatchObject({ active: true, stage: 'error', lastMessageId: 'm1' });
  progress().startSend(PEER, 'm2');
  progress().finishSuccess(PEER);
  vi.advanceTimersByTime(1800);
  expect(entry()).toMatchObject({ active: false, stage: 'success', progress: 100 });
  forgetSendProgress();
  expect(progress().byChat).toEqual({});
});

it('shows in the own messages how far their texts are', async () => {
  const { findOwnMessage, updateReceipt } = useSession.getState();
  localStorage.setItem(`orvanta.textOutbox.${ME}`, JSON.stringify([text('1'), text('2')]));
  const { outbox, line, taken } = makeOutbox();
  line.error = 'нет ключей';
  goOnline();
  await vi.advanceTimersByTimeAsync(0);
  const receipts = () => ['1', '2'].map((id) => findOwnMessage(id)?.receipt);
  expect(receipts()).toEqual(['sending', 'sending']);
  await outbox.flush();
  expect(findOwnMessage('1')?.sendError).toBe('нет ключей');
  line.error = '';
  await vi.advanceTimersByTimeAsync(3000);
  expect(taken).toHaveLength(2);

  updateReceipt('1', 'delivered', PEER);
  goOffline();
  for (const settle of taken) settle(false);
  await vi.advanceTimersByTimeAsync(0);
  expect(receipts()).toEqual(['delivered', 'sending']);
  expect(queued()).toEqual(['2']);
});
