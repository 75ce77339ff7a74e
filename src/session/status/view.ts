import type { ConnState } from '../../chats/types';
import type { UpdateState } from '../../common/bridge';
import type { StatusJournal } from './journal';

export type StatusState = 'ok' | 'offline' | 'connecting' | 'human' | 'update';

export interface UpdateView {
  phase: 'downloading' | 'ready' | 'available';
  version: string;
  percent: number;
  /** The update is a new version of the page itself, not of an installed application. */
  web: boolean;
}

export interface StatusView {
  state: StatusState;
  update: UpdateView | null;
  /** What a person has to do, because nothing else helps. */
  human: string | null;
}

export interface StatusFields {
  netDown: boolean;
  conn: ConnState;
  sessionError: string | null;
  /** Why nothing is encrypted. Unlike other troubles it leaves the session online. */
  keysProblem: string | null;
  update: UpdateState;
  /** The version that is downloaded and waits for its installation. */
  readyVer: string | null;
  webUpdate: boolean;
}

export const STATUS_LABELS: Record<StatusState, string> = {
  offline: 'Нет сети',
  connecting: 'Подключаемся',
  human: 'Нужно ваше действие',
  update: 'Есть обновление',
  ok: 'Всё в порядке',
};

/** How the status panel marks a result of the self-check. */
export const STATUS_REPORT_ICONS = { ok: '✓', warn: '!', bad: '✕', skip: '·' } as const;

const REFUSED_LOGIN = [
  'логин или пароль',
  'not-authorized',
  'credentials-expired',
  'account-disabled',
];
const INSTALL_FORBIDDEN = 'разрешить установку';

export function deriveStatus(fields: StatusFields): StatusView {
  const { netDown, conn, sessionError } = fields;
  const update = deriveUpdateView(fields.update, fields.readyVer, fields.webUpdate);
  const human = humanTextOf(fields);
  const isTrying = conn === 'online' || conn === 'connecting' || conn === 'reconnecting';
  if (isAuthErrorText(sessionError) && !isTrying) return { state: 'human', update, human };
  if (netDown) return { state: 'offline', update: null, human };
  // Without an account nobody is connecting.
  if (conn !== 'online' && conn !== 'idle') return { state: 'connecting', update, human };
  if (human) return { state: 'human', update, human };
  if (update) return { state: 'update', update, human: null };
  return { state: 'ok', update: null, human: null };
}

function deriveUpdateView(
  update: UpdateState,
  readyVer: string | null,
  webUpdate: boolean,
): UpdateView | null {
  const { status, version = '' } = update;
  if (status === 'downloading') {
    return { phase: status, version, percent: update.percent ?? 0, web: false };
  }
  if (status === 'ready') return { phase: status, version, percent: 100, web: false };
  if (status === 'available') return { phase: status, version, percent: 0, web: false };
  if (status === 'error' && readyVer !== null) {
    return { phase: 'ready', version: readyVer, percent: 100, web: false };
  }
  return webUpdate ? { phase: 'available', version: '', percent: 0, web: true } : null;
}

/** Whether a session error means that the server refused the login. */
export function isAuthErrorText(text: string | null): boolean {
  const lower = text?.toLowerCase() ?? '';
  return REFUSED_LOGIN.some((part) => lower.includes(part));
}

/** What a person has to know or to do, whichever feed has told it. */
export function humanTextOf({ sessionError, keysProblem, update }: StatusFields): string | null {
  return humanActionText(sessionError, update) ?? keysProblem;
}

/** What to ask a person to do, or null when the application gets along by itself. */
function humanActionText(sessionError: string | null, update: UpdateState): string | null {
  if (isAuthErrorText(sessionError)) {
    return 'Сервер не принял логин или пароль. Нужно войти заново.';
  }
  const { status, message = '' } = update;
  const isAsking = status === 'error' && message.toLowerCase().includes(INSTALL_FORBIDDEN);
  return isAsking ? message : null;
}

export function statusExplanation({ state, update, human }: StatusView): string {
  switch (state) {
    case 'offline':
      return 'Связи с сервером нет дольше нескольких секунд или устройство без сети. Переписка на этом устройстве на месте, новые сообщения уйдут, когда связь вернётся. Переподключаемся сами, с паузой.';
    case 'connecting':
      return 'Связь с сервером восстанавливается. Обычно это несколько секунд – ничего делать не нужно.';
    case 'human':
      return human ?? 'Само не починится – нужно действие человека.';
    case 'update':
      return update ? updateExplanation(update) : '';
    case 'ok':
      return 'Связь есть, ничего делать не нужно.';
    default:
      return state satisfies never;
  }
}

/** An update needs the network, so the status panel doesn't offer it while there is none. */
export function showsUpdate(view: StatusView): boolean {
  return view.update !== null && view.state !== 'offline';
}

/** Null also when a downloaded version waits, or when a person can help: both are told elsewhere. */
export function updateFailureText(update: UpdateState, readyVer: string | null): string | null {
  if (update.status !== 'error' || readyVer !== null || humanActionText(null, update)) return null;
  const message = (update.message ?? 'неизвестная ошибка').replace(/[.\s]+$/, '');
  const text = `Не получилось обновиться: ${message}.`;
  // The desktop's updater says itself when that will be.
  return message.includes('Повторим сами') ? text : `${text} Повторим сами.`;
}

/** The report for the clipboard; `selfCheck` is the self-check's own report, when it has run. */
export function statusReportText(
  view: StatusView,
  journal: StatusJournal,
  selfCheck?: string,
): string {
  const lines = [
    `Статус: ${STATUS_LABELS[view.state]}`,
    statusExplanation(view),
    '',
    'Журнал:',
    ...journal.map(({ at, kind, text, count }) => {
      const times = count > 1 ? ` ×${count}` : '';
      return `${new Date(at).toISOString()} [${kind}] ${text}${times}`;
    }),
  ];
  if (selfCheck) lines.push('', selfCheck);
  return lines.join('\n');
}

function updateExplanation({ phase, version, percent }: UpdateView): string {
  switch (phase) {
    case 'downloading':
      return `Качаем версию ${version}: ${percent}%.`;
    case 'ready':
      return `Версия ${version} скачана. Ставим только по нажатию и никогда во время звонка.`;
    case 'available':
      return `Вышла версия ${version}. Нажмите «Обновить» – остальное произойдёт само.`;
    default:
      return phase satisfies never;
  }
}
