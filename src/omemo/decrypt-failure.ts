import type { MessageLock } from '../chats/types';
import { WorkerRefusal } from './worker-life';

const MAX_TEXT = 80;

/** What the user has to look at before anything of the sender's device is opened. */
export const APPROVAL_HINTS = {
  new_device: 'Новое устройство собеседника ждёт проверки отпечатка.',
  identity_changed: 'Ключ устройства изменился. Проверьте личность собеседника.',
  sent_away: 'Написано с устройства, которое собеседник убрал из своих.',
} as const;

/** Why a message did not open. */
export class DecryptFailure extends Error {
  constructor(
    readonly hint: string,
    /** Its key was used before, so nothing can open it again. */
    readonly isSpent = false,
    readonly lock?: Exclude<MessageLock, 'earlier'>,
  ) {
    super(hint);
  }
}

/** The server says an old message again. There is nothing in it for anybody. */
export class RepeatedMessage extends DecryptFailure {}

export function waitForApproval(reason: keyof typeof APPROVAL_HINTS): DecryptFailure {
  return new DecryptFailure(`device-approval: ${APPROVAL_HINTS[reason]}`, false, reason);
}

export function explainFailure(
  error: unknown,
  { isPreKey, historyReplay }: { isPreKey: boolean; historyReplay: boolean },
): DecryptFailure {
  const text = error instanceof Error ? error.message : String(error);
  const code = error instanceof WorkerRefusal ? error.code : '';
  if (text.includes('OMEMO_IDENTITY_CHANGED')) return waitForApproval('identity_changed');
  const isCountedAgain = code === 'MessageCounterError';
  // An old first message finds neither its session nor its one-time key any more.
  const isOldStart = isPreKey && code === 'InvalidMessage';
  // Of a new message the same tells that its sender has gone back to old keys, as from a backup.
  if (historyReplay && (isCountedAgain || isOldStart)) {
    const hint = 'старое сообщение из истории: ключ уже израсходован, восстановить нельзя';
    return new DecryptFailure(hint, true);
  }
  if (code === 'NoSession') {
    return new DecryptFailure('нет сессии с этим устройством, нажми «Наладить шифрование»');
  }
  if (isCountedAgain || text.includes('messages into the future')) {
    return new DecryptFailure('рассинхрон счетчика сообщений (рабочая сессия сохранена)');
  }
  if (code === 'InvalidMessage') return new DecryptFailure('bad-mac (рассинхрон сессии)');
  return new DecryptFailure(text.slice(0, MAX_TEXT) || 'unknown');
}
