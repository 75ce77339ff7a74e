import { beforeEach, expect, it, vi } from 'vitest';
import { chatsPlan } from '../../chats/plan';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { createIndexedTable } from '../../platform/indexed-table';
import { setXmpp, type XmppClient } from '../../session/runtime';
import { textOutbox } from './outbox';
import { blobUrlFor, forgetLostFiles, revokeBlobUrl, revokeBlobUrls } from './own-files';
import { failQueuedTexts, retryChatMessage } from './send';
import { sendFileMessage, sendStickerMessage, sendVideoNoteMessage } from './send-file';

const PEER = bareJid('boris@household.test');
const PHOTO = new Blob(['photo'], { type: 'image/png' });

const session = () => useSession.getState();
const messages = () => session().messagesWith(PEER);
const idOf = (at: number) => messages()[at]?.id ?? '';

let account = '';
const keptFiles = async () => {
  const files = await createIndexedTable<Blob>('orvanta.outboxFiles.v1').entries();
  return [...files.keys()].filter((key) => key.startsWith(account));
};

/** Without a line, whatever is sent waits. */
beforeEach(() => {
  chatsPlan.messageDeleted = [(id) => textOutbox().drop(id), revokeBlobUrl];
  chatsPlan.chatEmptied = [(chat) => textOutbox().dropChat(chat)];
  account = `anna-${crypto.randomUUID()}@household.test`;
  session().reset();
  session().setConnecting(account);
});

it('shows a file at once, and keeps it until it is deleted', async () => {
  const sending = sendFileMessage(bareJid(`${PEER}/phone`), PHOTO, 'Море.png');
  expect(messages()).toMatchObject([
    { receipt: 'sending', mediaKind: 'image', fileName: 'Море.png', fileSize: 5, body: '' },
  ]);
  expect(await sending).toBe('queued');
  expect(await (await fetch(blobUrlFor(idOf(0)) ?? '')).text()).toBe('photo');
  await sendFileMessage(PEER, PHOTO, 'a.png', '', { mediaKind: 'file' });
  expect(messages()[1]).toMatchObject({ mediaKind: 'file', mime: 'image/png' });
  expect(await keptFiles()).toHaveLength(2);
  const [first, second] = [idOf(0), idOf(1)];
  session().deleteMessageLocal(PEER, first);
  await vi.waitFor(async () => expect(await keptFiles()).toEqual([`${account} ${second}`]));
  expect(blobUrlFor(first)).toBeUndefined();
  session().clearChat(PEER);
  await vi.waitFor(async () => expect(await keptFiles()).toEqual([]));
  revokeBlobUrls();
  expect(blobUrlFor(second)).toBeUndefined();
});

it('refuses what nobody could send, and leaves nothing of it', async () => {
  await expect(sendFileMessage(PEER, new Blob([]))).rejects.toThrow('Пустой файл');
  expect([messages(), await keptFiles()]).toEqual([[], []]);
  session().reset();
  await expect(sendFileMessage(PEER, PHOTO)).rejects.toThrow('войдите');
});

it('keeps a file over one logout for the user to send it again, and then says that it is gone', async () => {
  await sendFileMessage(PEER, PHOTO);
  const logOutAndIn = async () => {
    failQueuedTexts();
    session().reset();
    await forgetLostFiles();
    session().setConnecting(account);
  };
  await logOutAndIn();
  const sendError = 'Не отправилось до выхода из аккаунта';
  await vi.waitFor(() => expect(messages()).toMatchObject([{ receipt: 'failed', sendError }]));
  expect(await (await fetch(blobUrlFor(idOf(0)) ?? '')).text()).toBe('photo');
  await retryChatMessage(idOf(0), PEER);
  expect(messages()).toMatchObject([{ receipt: 'sending' }]);

  const [message] = messages();
  await logOutAndIn();
  await logOutAndIn();
  expect([messages(), await keptFiles()]).toEqual([[], []]);
  if (message) session().addMessage({ ...message, receipt: 'failed' });
  omemoManager.canEncrypt = () => true;
  setXmpp({} as XmppClient);
  session().setOnline(`${account}/desk`);
  await retryChatMessage(idOf(0), PEER);
  const gone = { receipt: 'failed', sendError: expect.stringContaining('больше нет') };
  await vi.waitFor(() => expect(messages()).toMatchObject([gone]));
  setXmpp(null);
});

it('sends stickers as what they are, and only those that others can see', async () => {
  const png = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
  await sendStickerMessage(PEER, new Blob([new Uint8Array(png)], { type: 'image/webp' }), 'кот');
  const [sticker] = messages();
  expect(sticker).toMatchObject({ mediaKind: 'sticker', mime: 'image/png' });
  expect(sticker?.fileName).toMatch(/^sticker-\d+\.png$/);
  const packed = new Blob([new Uint8Array([0x1f, 0x8b, 8])]);
  await expect(sendStickerMessage(PEER, packed, 'a.webp', 'image/webp')).rejects.toThrow(
    'Telegram',
  );
});

it('shows a recording also when it is too short to be sent', async () => {
  sendVideoNoteMessage(PEER, new Blob([new Uint8Array(500)], { type: 'video/mp4' }));
  sendVideoNoteMessage(PEER, new Blob([new Uint8Array(800)]));
  expect(messages()).toMatchObject([
    { mediaKind: 'videonote', receipt: 'failed', sendError: expect.stringContaining('короткая') },
    { mediaKind: 'videonote', receipt: 'sending', mime: 'video/webm' },
  ]);
  expect(messages()[0]?.fileName).toMatch(/^poop-note-\d+\.mp4$/);
  await vi.waitFor(async () => expect(await keptFiles()).toEqual([`${account} ${idOf(1)}`]));
});
