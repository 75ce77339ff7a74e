import { currentAccount, perAccount } from '../../chats/account';
import { bareJid } from '../../common/jid';
import { sendFileMessage } from '../../messaging/sending/send-file';
import { hapticMedium } from '../../platform/haptics';
import { appLog } from '../../platform/log';
import { downscaleImage } from './downscale-image';
import type { ReplyTarget } from './reply';
import { giveBack, sendText } from './send-text';
import { addStaged, type StagedAttachment } from './staged';

interface Composed {
  files: readonly StagedAttachment[];
  body: string;
  reply: ReplyTarget | null;
}

/** The chats whose files are still being made ready. What is sent meanwhile comes after them. */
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

/** Before the end: resolves once nothing sent is in this page's memory alone. */
export async function filesHandedOver(): Promise<void> {
  await Promise.all(handovers().values());
}

async function handOver(
  to: string,
  { files, body, reply }: Composed,
  earlier?: Promise<void>,
): Promise<void> {
  const account = currentAccount();
  await earlier;
  for (const [at, attachment] of files.entries()) {
    try {
      const { file, name, mime } = await makeReady(attachment);
      if (!account.isCurrent()) return;
      await sendFileMessage(to, file, name, mime, { mediaKind: kindOf(attachment) });
    } catch (error) {
      appLog.error('ui', '[composer] send failed', error);
      if (!account.isCurrent()) return;
      for (const { file, mode } of files.slice(at)) addStaged(to, [file], mode);
      giveBack(to, body, reply, error);
      return;
    }
  }
  if (body && account.isCurrent()) void sendText(to, body, reply);
}

/** One at a time: a photo takes a hundred times more memory while it is drawn. */
async function makeReady({ file, mode }: StagedAttachment) {
  const named = { file, name: file.name, mime: file.type || 'application/octet-stream' };
  return mode === 'file' ? named : downscaleImage(named);
}

/** Without a kind, the file's type says how it is shown. */
function kindOf({ file, mode }: StagedAttachment) {
  return mode === 'auto' && /^(?:image|video|audio)\//.test(file.type) ? undefined : 'file';
}
