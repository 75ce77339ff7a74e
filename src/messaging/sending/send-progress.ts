import { create } from 'zustand';
import { randomBase36 } from '../../chats/stanza';
import { type BareJid, bareJid } from '../../common/jid';
import { withoutKey } from '../../common/record';

const SEND_PROGRESS_HIDE_MS = 1800;
const KEPT_AT_START = 15;
const KEPT_LINES = 25;

type SendStage = 'encrypting' | 'uploading' | 'transmitting' | 'success' | 'error';

export interface SendLogEntry {
  id: string;
  /** Local time of day. */
  time: string;
  text: string;
  kind: 'info' | 'ok' | 'warn' | 'err';
}

/** What became of the last text sent to a chat. */
export interface SendProgressEntry {
  active: boolean;
  stage: SendStage;
  title: string;
  detail: string;
  /** Percent. */
  progress?: number;
  /** The oldest first. */
  logs: SendLogEntry[];
  error?: string;
  lastMessageId?: string;
  lastUpdate: number;
}

interface SendProgressStore {
  byChat: Readonly<Record<string, SendProgressEntry>>;
  startSend(chat: BareJid, messageId?: string, title?: string, detail?: string): void;
  updateStage(
    chat: BareJid,
    stage: SendStage,
    title: string,
    detail?: string,
    progress?: number,
  ): void;
  addLog(chat: BareJid, text: string, kind?: SendLogEntry['kind']): void;
  finishSuccess(chat: BareJid, title?: string, detail?: string): void;
  finishError(chat: BareJid, error: string): void;
  clear(chat: BareJid): void;
}

export const useSendProgress = create<SendProgressStore>()((set, get) => {
  const hideTimers = new Map<string, ReturnType<typeof setTimeout>>();

  function keepShown(chat: BareJid): void {
    clearTimeout(hideTimers.get(chat));
    hideTimers.delete(chat);
  }

  function put(chat: BareJid, entry: SendProgressEntry): void {
    set({ byChat: { ...get().byChat, [chat]: entry } });
  }

  /** Changes an entry and adds a line to its log; nothing for a chat that sends nothing. */
  function update(
    chat: BareJid,
    line: Pick<SendLogEntry, 'text' | 'kind'>,
    fields: Partial<SendProgressEntry> = {},
  ): void {
    const entry = get().byChat[chat];
    if (!entry) return;
    const logs = [...entry.logs.slice(-KEPT_LINES), logLine(line)];
    put(chat, { ...entry, ...fields, logs, lastUpdate: Date.now() });
  }

  return {
    byChat: {},

    startSend(chat, messageId, title = 'Подготовка сообщения...', detail = 'Инициализация') {
      const earlier = get().byChat[chat];
      const line = logLine({ text: `${title} (${detail})`, kind: 'info' });
      keepShown(chat);
      put(chat, {
        active: true,
        stage: 'encrypting',
        title,
        detail,
        logs: [...(earlier?.logs.slice(-KEPT_AT_START) ?? []), line],
        lastMessageId: messageId ?? earlier?.lastMessageId,
        lastUpdate: Date.now(),
      });
    },

    updateStage(chat, stage, title, detail, progress) {
      const kind = stage === 'error' ? 'err' : stage === 'success' ? 'ok' : 'info';
      const fields: Partial<SendProgressEntry> = { active: true, stage, title };
      if (detail !== undefined) fields.detail = detail;
      if (progress !== undefined) fields.progress = progress;
      update(chat, { text: detail ? `${title}: ${detail}` : title, kind }, fields);
    },

    addLog: (chat, text, kind = 'info') => update(chat, { text, kind }),

    finishSuccess(chat, title = 'Сообщение отправлено на сервер', detail = 'На сервере') {
      const fields = { stage: 'success', title, detail, progress: 100 } as const;
      update(chat, { text: `${title} ✓`, kind: 'ok' }, fields);
      keepShown(chat);
      const hide = () => {
        hideTimers.delete(chat);
        const entry = get().byChat[chat];
        if (entry?.stage === 'success') put(chat, { ...entry, active: false });
      };
      hideTimers.set(chat, setTimeout(hide, SEND_PROGRESS_HIDE_MS));
    },

    finishError(chat, error) {
      keepShown(chat);
      const title = 'Ошибка отправки';
      const fields = { active: true, stage: 'error', title, detail: error, error } as const;
      update(chat, { text: `Ошибка: ${error}`, kind: 'err' }, fields);
    },

    clear(chat) {
      keepShown(chat);
      set({ byChat: withoutKey(get().byChat, chat) });
    },
  };
});

/** Account step: the next account has no use for what this one failed to send. */
export function forgetSendProgress(): void {
  const { byChat, clear } = useSendProgress.getState();
  for (const chat of Object.keys(byChat)) clear(bareJid(chat));
}

function logLine({ text, kind }: Pick<SendLogEntry, 'text' | 'kind'>): SendLogEntry {
  return { id: `${Date.now()}-${randomBase36(4)}`, time: clockStamp(), text, kind };
}

function clockStamp(): string {
  const now = new Date();
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()];
  const digits = time.map((part) => String(part).padStart(2, '0')).join(':');
  return `${digits}.${String(now.getMilliseconds()).padStart(3, '0')}`;
}
