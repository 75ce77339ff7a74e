/** The largest body that is handed on in one answer. */
export const NET_FETCH_MAX_BYTES = 104_857_600;

/** Parsed, a text of a hundred megabytes can take minutes and all the memory. */
const MOST_JSON_LENGTH = 4 * 1024 * 1024;
const TEXT_LENGTH = 400;
const ERROR_LENGTH = 180;

/** What is handed on of a server's answer that is no success. */
export function describeRefusal(status: number, body: string) {
  const text = body.slice(0, TEXT_LENGTH);
  const error = `HTTP ${status}${text && `: ${text.slice(0, ERROR_LENGTH)}`}`;
  return { status, error, ...parseJson(body), text };
}

export function parseJson(text: string): { json: unknown } | null {
  if (text.length > MOST_JSON_LENGTH) return null;
  try {
    return { json: JSON.parse(text) };
  } catch {
    return null;
  }
}
