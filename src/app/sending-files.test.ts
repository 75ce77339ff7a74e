import { afterEach, expect, it, vi } from 'vitest';
import { parseAesgcmUrl } from '../messaging/files/aesgcm-link';
import { keepFile, keptFile } from '../messaging/sending/own-files';
import { parseMediaDescriptor } from '../messaging/sending/payloads';
import { startDevice } from '../omemo/testing/devices';
import { householdAccounts, sharedServer, startServer } from '../session/testing';
import {
  createMucRoom,
  leave,
  logIn,
  messagesWith,
  sendChatMessage,
  sendFileMessage,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 30_000 };
const MEGABYTE = 1024 * 1024;

afterEach(leave);

/** What somebody finds who has got the text of a message. */
async function openFile(text: string | null) {
  const descriptor = parseMediaDescriptor(text ?? '');
  const link = parseAesgcmUrl(descriptor?.body ?? '');
  if (!descriptor || !link) throw new Error(`no file: ${text}`);
  const sealed = await (await fetch(link.httpsUrl)).arrayBuffer();
  const key = await crypto.subtle.importKey('raw', link.key, 'AES-GCM', false, ['decrypt']);
  const bytes = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: link.iv }, key, sealed);
  return { ...descriptor, bytes: new Uint8Array(bytes) };
}

/** Larger than any screen needs it. */
async function drawPhoto(): Promise<Blob> {
  const surface = new OffscreenCanvas(3200, 200);
  surface.getContext('2d');
  const noise = crypto.getRandomValues(new Uint8Array(60_000));
  return new Blob([await surface.convertToBlob(), noise]);
}

it('sends nothing twice after a line that broke when the server already had it', async () => {
  startClient();
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  await logIn({ ...mama, wsUrl: link.wsUrl });
  const papas = await startDevice(papa, 'papas');
  await sendChatMessage(papa.jid, 'Привет');
  expect(await papas.read()).toBe('Привет');
  await link.freeze('server');
  await sendChatMessage(papa.jid, 'Смотри');
  await sendFileMessage(papa.jid, await drawPhoto(), 'a.png', 'image/png', { shrinks: true });
  expect(await papas.read()).toBe('Смотри');
  // As after a crash between the writing of a file and its place in the queue.
  await keepFile('lost', new Blob(['photo']));
  await link.cut();
  await link.restore();
  // So the archive takes longer than the first flush of the queue would.
  await link.setLatency(600);
  const receipts = () => messagesWith(papa).map(({ receipt }) => receipt);
  await vi.waitFor(() => expect(receipts()).toEqual(['sent', 'sent', 'sent']), LIMIT);
  await sendChatMessage(papa.jid, 'Конец');
  const photo = await openFile(await papas.read());
  expect(photo).toMatchObject({ name: 'a.jpg', mime: 'image/jpeg', kind: 'image' });
  expect((await createImageBitmap(new Blob([photo.bytes]))).width).toBe(1600);
  expect(await papas.read()).toBe('Конец');
  await vi.waitFor(async () => expect(await keptFile('lost')).toBeUndefined(), LIMIT);
  await papas.stop();
});

it('uploads nothing for a group in which nobody could read it', async () => {
  startClient();
  const { mama } = await householdAccounts();
  await logIn(mama);
  const room = await createMucRoom(`Дача ${mama.user}`);
  await sendFileMessage(room, new Blob(['План']), 'План.txt');
  const sendError = expect.stringContaining('нет получателей OMEMO для файла');
  const waiting = { receipt: 'sending', body: '', sendError };
  await vi.waitFor(() => expect(messagesWith({ jid: room })).toMatchObject([waiting]), LIMIT);
});

it('goes on after a crash with the upload that was cut, and keeps the order', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const papas = await startDevice(papa, 'papas');
  const mamas = await openClientFrame();
  await mamas.client.logIn(mama);
  const film = new Uint8Array(2 * MEGABYTE).fill(7);
  crypto.getRandomValues(film.subarray(0, 1000));
  await mamas.client.sendFileMessage(papa.jid, new Blob([film]), 'film.mp4', 'video/mp4');
  await mamas.client.sendChatMessage(papa.jid, 'Это мы на море');
  const percents = () => Object.values(mamas.client.useUploads.getState().percent);
  await vi.waitFor(() => expect(percents()).toHaveLength(1), { ...LIMIT, interval: 1 });
  await server.stopProsody('SIGKILL');
  await mamas.restart();
  await papas.stop();
  await server.startProsody();

  const papasAgain = await startDevice(papa, 'papas');
  await mamas.client.logIn(mama);
  const [shown] = mamas.client.messagesWith(papa);
  expect(shown).toMatchObject({ mediaKind: 'video', fileName: 'film.mp4', receipt: 'sending' });
  const opened = await openFile(await papasAgain.read());
  expect(opened).toMatchObject({ name: 'film.mp4', mime: 'video/mp4', kind: 'video' });
  expect(opened.bytes.length === film.length && opened.bytes.every((b, at) => b === film[at])).toBe(
    true,
  );
  expect(await papasAgain.read()).toBe('Это мы на море');
  const url = mamas.client.blobUrlFor(shown?.id ?? '') ?? '';
  expect((await (await fetch(url)).blob()).size).toBe(film.length);
  await papasAgain.stop();
  mamas.remove();
});
