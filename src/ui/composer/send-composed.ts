import { currentAccount } from '../../chats/account';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { sendChatMessage } from '../../messaging/sending/send';
import { sendFileMessage, sendStickerMessage } from '../../messaging/sending/send-file';
import type { StickerItem } from '../../messaging/stickers/sticker-packs';
import { errorText } from '../../platform/failure';
import { hapticMedium } from '../../platform/haptics';
import { appLog } from '../../platform/log';
import { type ReplyTarget, useReply } from '../parts/reply';
import { getChatDraft, setChatDraft } from './drafts';
import { addStaged, type StagedAttachment } from './staged';

interface Composed {
  files: readonly Pick<StagedAttachment, 'file' | 'mode'>[];
  body: string;
  reply: ReplyTarget | null;
}

/** Sends what the user has put together: the text, then the photos, and last what takes longer. */
export function sendComposed(to: BareJid, { files, body, reply }: Composed): void {
  hapticMedium();
  if (body) void sendText(to, body, reply);
  const photosFirst = files.toSorted((a, b) => Number(isPhoto(b)) - Number(isPhoto(a)));
  // Each is queued at once, and needn't wait until a long film before it lies on the disk.
  for (const attachment of photosFirst) void sendFile(to, attachment);
}

/** A sticker leaves as soon as it is chosen, whatever else is being written. */
export function sendSticker(to: BareJid, { name, mime }: StickerItem, picture: Blob): void {
  hapticMedium();
  window.dispatchEvent(new Event('oc-scroll-bottom'));
  void orGiveBack(sendStickerMessage(to, picture, name, mime), () => {});
}

function isPhoto({ file: { type }, mode }: Composed['files'][number]): boolean {
  return mode === 'auto' && type.startsWith('image/') && type !== 'image/gif';
}

async function sendFile(to: BareJid, attachment: Composed['files'][number]): Promise<void> {
  const { file, mode } = attachment;
  // Without a kind, the file's type says how it is shown.
  const isShown = mode === 'auto' && /^(?:image|video|audio)\//.test(file.type);
  const mediaKind = isShown ? undefined : 'file';
  const options = { mediaKind, shrinks: isPhoto(attachment) } as const;
  await orGiveBack(sendFileMessage(to, file, file.name, file.type, options), () => {
    addStaged(to, [file], mode);
  });
}

async function sendText(to: BareJid, body: string, reply: ReplyTarget | null): Promise<void> {
  const replyTo = reply ? { id: reply.id, body: reply.body, from: reply.from } : undefined;
  await orGiveBack(sendChatMessage(to, body, { replyTo }), () => {
    // The user may have gone on writing.
    setChatDraft(to, [body, getChatDraft(to)].filter(Boolean).join('\n'));
    const isStillOpen = useSession.getState().activeJid === to;
    if (isStillOpen && !useReply.getState().reply) useReply.setState({ reply });
  });
}

/** What isn't taken comes back to whoever has put it together. */
async function orGiveBack(sending: Promise<unknown>, giveBack: () => void): Promise<void> {
  const account = currentAccount();
  try {
    await sending;
  } catch (error) {
    appLog.error('ui', '[composer] not queued', error);
    if (!account.isCurrent()) return;
    giveBack();
    showToast(`Не удалось отправить: ${errorText(error)}`);
  }
}
