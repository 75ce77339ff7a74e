import type { NetFetchResult } from '../../common/bridge';
import { describeRefusal, parseJson } from '../../common/net-answer';
import type { HttpAnswer } from './http-clients';

const STRANGE_TEXT_LENGTH = 200;

/** What the page gets of a server's answer, in the form that it has asked for. */
export function shapeAnswer(
  { status, contentType }: Pick<HttpAnswer, 'status' | 'contentType'>,
  body: Buffer,
  responseType: unknown,
): NetFetchResult {
  if (!isSuccess(status)) return { ok: false, ...describeRefusal(status, body.toString()) };
  if (responseType === 'arrayBuffer') {
    return { ok: true, status, contentType, base64: body.toString('base64') };
  }
  const text = body.toString();
  if (responseType === 'text') return { ok: true, status, text };
  const parsed = parseJson(text);
  if (parsed) return { ok: true, status, ...parsed };
  const start = text.slice(0, STRANGE_TEXT_LENGTH);
  return { ok: false, error: 'Invalid JSON from Telegram', text: start };
}

export function isSuccess(status: number): boolean {
  return status >= 200 && status < 300;
}

export function formatFetchError(error: unknown): string {
  if (error === undefined || error === null) return 'unknown error';
  if (!(error instanceof Error)) return String(error);
  const { message, cause } = error;
  return cause ? `${message} (${describeCause(cause)})` : message;
}

function describeCause(cause: unknown): string {
  if (cause instanceof Error) return cause.message;
  const code = (cause as { code?: unknown }).code;
  return String(code ?? cause);
}
