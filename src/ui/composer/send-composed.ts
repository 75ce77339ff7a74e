import { currentAccount, perAccount } from '../../chats/account';
import { bareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { filesKept } from '../../messaging/sending/own-files';
import { sendFileMessage } from '../../messaging/sending/send-file';
import { errorText } from '../../platform/failure';
import { hapticMedium } from '../../platform/haptics';
import { appLog } from '../../platform/log';
import { downscaleImage, type NamedFile } from './downscale-image';
import type { ReplyTarget } from './reply';
import { sendText } from './send-text';
import { addStaged, type StagedAttachment } from './staged';

interface Composed {
  files: readonly StagedAttachment[];
  body: string;
  reply: ReplyTarget | null;
}

/** The chats whose photos are still being made ready. What is sent meanwhile comes after them. */
const handovers = perAccount(() => new Map<string, Promise<void>>());

/** Hands over what the user has put together: the files in their order, then the text. */
export function sendComposed(to: string, composed: Composed): void {
  const chat = bareJid(to);
  const running = handovers();
  const earlier = running.get(chat);
  hapticMedium();
  if (!earlier && composed.files.length === 0) {
    void sendText(to, composed.body, composed.reply);
    return;
  }
  const handover = handOver(to, composed, earlier).finally(() => {
    if (running.get(chat) === handover) running.delete(chat);
  });
  running.set(chat, handover);
}

/** Before the end: resolves once the outbox has everything that was sent. */
export async function filesHandedOver(): Promise<void> {
  await Promise.all(handovers().values());
  await filesKept();
}

async function handOver(
  to: string,
  { files, body, reply }: Composed,
  earlier?: Promise<void>,
): Promise<void> {
  const account = currentAccount();
  await earlier;
  for (const attachment of files) {
    // One at a time: a photo takes a hundred times more memory while it is drawn.
    const ready = await makeReady(attachment);
    if (!account.isCurrent()) return;
    // Shown and queued by now; the others needn't wait until a long film lies on the disk.
    void sendFile(to, attachment, ready);
  }
  if (body && account.isCurrent()) void sendText(to, body, reply);
}

async function makeReady({ file, mode }: StagedAttachment): Promise<NamedFile> {
  const named = { file, name: file.name, mime: file.type || 'application/octet-stream' };
  return mode === 'file' ? named : downscaleImage(named);
}

/** What isn't taken comes back to whoever chose it. */
async function sendFile(
  to: string,
  { file: original, mode }: StagedAttachment,
  { file, name, mime }: NamedFile,
): Promise<void> {
  const account = currentAccount();
  // Without a kind, the file's type says how it is shown.
  const isShown = mode === 'auto' && /^(?:image|video|audio)\//.test(mime);
  try {
    await sendFileMessage(to, file, name, mime, { mediaKind: isShown ? undefined : 'file' });
  } catch (error) {
    appLog.error('ui', '[composer] send failed', error);
    if (!account.isCurrent()) return;
    addStaged(to, [original], mode);
    showToast(`Не удалось отправить: ${errorText(error)}`);
  }
}
