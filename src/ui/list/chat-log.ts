import { getBridge } from '../../bridge/bridge';
import { currentAccount } from '../../chats/account';
import { findContact } from '../../chats/contact-list';
import { conversationKey } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { utf8ToBase64 } from '../../common/bytes';
import { type BareJid, jidLocal } from '../../common/jid';
import { redactLogText } from '../../common/redact';
import { showToast } from '../../kit/toast';
import { buildVersion } from '../../platform/build';
import { detectPlatform } from '../../platform/detect';
import { appLog, type LogEntry } from '../../platform/log';
import { createPlatform } from '../../platform/services';

const LAST_LINES = 800;
const LAST_MESSAGES = 120;
const TIME_LENGTH = '2024-05-15T12-00-00'.length;

type ExportResult = { ok: true; via: 'saveFile' | 'clipboard' } | { ok: false; via: 'none' };

/** Hands the user a file for whoever helps with this chat: what happened, never what was said. */
export async function exportChatLog(peer: BareJid): Promise<void> {
  const result = await saveChatLogDump(buildChatLogDump(peer), peer, 'CHAT_LOG_EXPORT');
  if (!result.ok) showToast('Не удалось выгрузить лог');
  else if (result.via === 'saveFile') showToast('Лог сохранён. Пришлите этот файл.');
  else showToast('Лог скопирован. Вставьте его в чат со мной.');
}

export function buildChatLogDump(peer: BareJid): string {
  const { contacts, messages: all, conn } = useSession.getState();
  const { jid: own } = currentAccount();
  const messages = all[conversationKey(own, peer)] ?? [];
  const contact = findContact(contacts, peer);
  const buffer = appLog.getBuffer();
  const words = [peer, jidLocal(peer), jidLocal(own), own].filter(Boolean);
  const related = buffer.filter((entry) => isRelated(entry, words));

  const lines = [
    `Orvanta dump ${new Date().toISOString()}`,
    `platform: ${detectPlatform()}`,
    `version: ${buildVersion()}`,
    `me: ${own}`,
    `peer: ${peer}`,
    `contact: ${contact?.name || '-'} kind=${contact?.kind || '-'}`,
    `conn: ${conn}`,
    `messages in chat: ${messages.length}`,
    `log buffer: ${buffer.length} related: ${related.length}`,
    '',
    '=== WARN / ERROR / MARKER / этот чат ===',
    ...related.slice(-LAST_LINES).map(formatEntry),
    ...(related.length > 0 ? [] : ['(пусто – буфер мог очиститься после перезапуска)']),
    '',
    `=== Сообщения (хвост ${LAST_MESSAGES}) ===`,
    ...messages.slice(-LAST_MESSAGES).map(describeMessage),
    '',
    '=== конец ===',
  ];
  return redactLogText(lines.join('\n'));
}

/** Saves the text as a file, or puts it on the clipboard when no file came about. */
async function saveChatLogDump(text: string, peer: BareJid, marker: string): Promise<ExportResult> {
  appLog.marker(marker, { peer, bytes: text.length });
  const fileName = chatLogFileName(peer, new Date());
  try {
    const dataBase64 = utf8ToBase64(text);
    const saved = await getBridge().saveFile?.({ dataBase64, fileName, mime: 'text/plain' });
    if (saved?.ok) return { ok: true, via: 'saveFile' };
  } catch (error) {
    appLog.warn('ui', 'chat log not saved as a file', error);
  }
  const copied = await createPlatform().clipboard.writeText(text);
  if (copied.ok) return { ok: true, via: 'clipboard' };
  appLog.warn('ui', 'chat log not copied', { reason: copied.message });
  return { ok: false, via: 'none' };
}

export function chatLogFileName(peer: BareJid, time: Date): string {
  const name = peer.replace(/[^\w.@-]+/g, '_') || 'chat';
  const stamp = time.toISOString().replace(/[:.]/g, '-').slice(0, TIME_LENGTH);
  return `orvanta-log-${name}-${stamp}.txt`;
}

function isRelated(entry: LogEntry, words: readonly string[]): boolean {
  const { level, cat, msg, data } = entry;
  if (level === 'error' || level === 'warn' || msg.startsWith('MARKER|')) return true;
  const text = `${cat} ${msg} ${JSON.stringify(data) ?? ''}`.toLowerCase();
  return words.some((word) => text.includes(word));
}

function formatEntry({ ts, level, cat, msg, data }: LogEntry): string {
  const line = `${ts} [${level}] [${cat}] ${msg}`;
  return data === undefined ? line : `${line} ${JSON.stringify(data)}`;
}

/** Everything about a message but its text. */
function describeMessage(message: ChatMessage): string {
  const { ts, mine, id, mediaKind, mime, body, encrypted, omemoError } = message;
  return [
    Number.isFinite(ts) ? new Date(ts).toISOString() : '?',
    mine ? 'out' : 'in',
    id,
    `kind=${mediaKind ?? 'text'}`,
    `mime=${mime || '-'}`,
    `chars=${body?.length ?? 0}`,
    encrypted && 'e2ee',
    omemoError && 'OMEMO_FAIL',
  ]
    .filter(Boolean)
    .join(' | ');
}
