/*
 * Builds a report about a problem, takes secrets and other people's addresses out of it, and posts
 * it as JSON. The text and, if asked for, the tail of the log are redacted one by one, then
 * joined, so that addresses are numbered and the length is limited over the whole body. The
 * sender's own address stays readable. Whatever the server or the network does, the caller gets a
 * result that it can show.
 */
import { currentAccount } from '../chats/account';
import { useSession } from '../chats/store';
import { redactLogData, redactLogText } from '../common/redact';
import { REPORT_URL } from '../platform/build';
import { detectPlatform } from '../platform/detect';
import { appLog } from '../platform/log';

const REPORT_LOG_LINES = 1500;
const REPORT_MAX_BYTES = 400_000;
/**
 * Kept free for the note after a cut, so that text and note together stay within the limit.
 */
const CUT_RESERVE_BYTES = 200;
const ANSWER_LENGTH = 120;
/**
 * An address with its resource, which in a room is somebody's name and may have blanks. It begins
 * only where a word does, or a long text would take minutes.
 */
const ADDRESS =
  /(?<![^\s"'&/:<>@,;()[\]{}])([^\s"'&/:<>@,;()[\]{}]+@(?!\w+:\/\/)[\p{L}\p{N}.-]+)(\/[^"<>\n]{0,200}(?=")|\/[^\s"'<>,;)]*)?/gu;
const TOO_OFTEN = 'Отчётов пришло слишком много, попробуйте позже';

/**
 * The type of a kind is taken from these keys, so a new kind starts here, together with its label.
 */
const REPORT_KINDS = {
  call: 'Звонок',
  'video-call': 'Видеозвонок',
  omemo: 'Шифрование',
  media: 'Расшифровка файла',
  crash: 'Вылет приложения',
  settings: 'Параметры',
  push: 'Уведомления',
  app: 'Общий журнал',
};

export type ProblemReportKind = keyof typeof REPORT_KINDS;

export interface ProblemReportRequest {
  kind: ProblemReportKind;
  title: string;
  text: string;
  extra?: Record<string, unknown>;
  /** Adds the tail of the application's log. */
  withAppLog?: boolean;
}

export type ProblemReportResult = { ok: true } | { ok: false; error: string };

/** Sends a redacted report to the maker. Never rejects: the answer says what went wrong. */
export async function sendProblemReport(
  request: ProblemReportRequest,
): Promise<ProblemReportResult> {
  // The report is built inside the try as well, so an exception there becomes an answer too, not a
  // rejection.
  try {
    const response = await fetch(REPORT_URL, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(buildReport(request)),
    });
    if (response.ok) {
      appLog.info('net', 'отчёт отправлен', { kind: request.kind });
      return { ok: true };
    }
    const { status } = response;
    // A body that breaks off must not hide the status, which decides what the user is told.
    const answer = await response.text().catch(() => '');
    appLog.warn('net', 'отчёт не отправлен', { status, answer: answer.slice(0, ANSWER_LENGTH) });
    const isTooOften = status === 429;
    return { ok: false, error: isTooOften ? TOO_OFTEN : `сервер ответил ${status}` };
  } catch (error) {
    appLog.warn('net', 'отчёт не ушёл', error);
    return { ok: false, error: 'нет связи с сервером' };
  }
}

/** The logger's redaction, and behind it a second net for keys, tokens and passwords. */
export function redactReportText(text: string): string {
  // The patterns ask for length, such as 64 hex digits for a bare key, so that times and short
  // device numbers stay readable. Of a quoted password only the value goes; the field's name
  // stays.
  return redactLogText(text)
    .replace(/(aesgcm:\/\/[^\s"'#]*)#[\da-f]{80,}/gi, '$1#<ключ вырезан>')
    .replace(/\b[\da-f]{64,}\b/gi, '<ключ вырезан>')
    .replace(/\b\d{8,}:[\w-]{30,}/g, '<токен вырезан>')
    .replace(
      /("?\b(?:passwordPlain|passwordEnc|password|pass)"? *[:=] *)"[^"]*"/gi,
      '$1"<вырезано>"',
    );
}

/** Each other person and room gets a number, so that one can still tell them apart. */
function withoutOthers(text: string): string {
  const own = currentAccount().jid;
  // The place in this list gives the number. It lasts for one call, so "адрес 1" may be somebody
  // else in the next report.
  const others: string[] = [];
  return text.replace(ADDRESS, (whole, address: string) => {
    const jid = address.toLowerCase();
    if (jid === own) return whole;
    if (!others.includes(jid)) others.push(jid);
    return `<адрес ${others.indexOf(jid) + 1}>`;
  });
}

function buildReport({ kind, title, text, extra, withAppLog }: ProblemReportRequest) {
  let body = redactReportText(text);
  if (withAppLog) {
    const log = redactReportText(tailLines(appLog.getText(), REPORT_LOG_LINES));
    body += `\n\n===== Общий журнал приложения =====\n${log}`;
  }
  // Done once over text and log together, so that somebody who is in both has one number. The cut
  // has to come later, because this changes the length.
  body = withoutOthers(body);
  return {
    v: 1,
    user: useSession.getState().jid || 'не вошёл',
    kind,
    kindLabel: REPORT_KINDS[kind],
    title: redactLogText(title),
    at: new Date().toISOString(),
    app: {
      version: document.documentElement.dataset.appVersion || '?',
      platform: detectPlatform(),
      ua: navigator.userAgent || '?',
      lang: navigator.language || '?',
    },
    extra: redactLogData(extra ?? {}),
    body: cutToBytes(body, REPORT_MAX_BYTES),
  };
}

function tailLines(text: string, count: number): string {
  const lines = text.split('\n');
  if (lines.length <= count) return text;
  const note = `…начало отрезано, показаны последние ${count} строк из ${lines.length}`;
  // The note comes on top of the count: of 1501 lines, the last 1500 remain below it.
  return [note, ...lines.slice(-count)].join('\n');
}

function cutToBytes(text: string, maxBytes: number): string {
  const encoder = new TextEncoder();
  // The limit is in bytes, not in characters: a Cyrillic letter takes two in UTF-8.
  if (encoder.encode(text).length <= maxBytes) return text;
  // The encoder stops before a character that doesn't fit whole. It counts what it has read in
  // UTF-16 units, just as slice does, so the cut never splits a character.
  const { read } = encoder.encodeInto(text, new Uint8Array(maxBytes - CUT_RESERVE_BYTES));
  return `${text.slice(0, read)}\n…дальше обрезано, отчёт был слишком длинным`;
}
