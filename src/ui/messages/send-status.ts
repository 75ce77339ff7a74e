import type { ChatMessage } from '../../chats/types';
import type { OutboxPhase } from '../../messaging/sending/outbox';

export type SendStatus = 'encrypting' | 'waiting' | 'retrying' | 'server' | 'read' | 'failed';

export const SEND_STATUS_LABELS: Readonly<Record<SendStatus, string>> = {
  encrypting: 'Шифруем и отправляем',
  waiting: 'Ждём связь – отправим сами',
  retrying: 'Не прошло – повторим сами через паузу',
  server: 'На сервере',
  read: 'Прочитано',
  failed: 'Не отправилось',
};

interface SendContext {
  isGroup: boolean;
  phase?: OutboxPhase;
}

/** How far an own message has come. Rooms keep no receipts: there it ends at the server. */
export function sendStatusOf(
  { mine, retracted, callEvent, receipt }: ChatMessage,
  { isGroup, phase }: SendContext,
): SendStatus | null {
  if (!mine || retracted || callEvent) return null;
  if (receipt === 'failed' || phase === 'failed') return 'failed';
  if (receipt === 'sending') {
    return phase === 'waiting' || phase === 'retrying' ? phase : 'encrypting';
  }
  return receipt === 'displayed' && !isGroup ? 'read' : 'server';
}
