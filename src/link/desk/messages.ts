import { isRecord } from '../../common/record';
import { parseJson } from '../../platform/stored-text';

const MAX_LENGTH = 20_000;
export const MAX_CHAT_LENGTH = 2_000;
/** A line break and a tab are no control characters in a text. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is to go
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000b-\u001f]/g;

/** What travels through the channel, by its kind. */
export type DeskMessage = { t: 'chat'; text: string };

/** null for whatever the other side can't have meant. */
export function parseDeskMessage(data: unknown): DeskMessage | null {
  if (typeof data !== 'string' || data.length > MAX_LENGTH) return null;
  const message = parseJson(data);
  if (!isRecord(message) || message.t !== 'chat' || typeof message.text !== 'string') return null;
  const text = message.text.replace(CONTROL_CHARACTERS, '').trim();
  return text && text.length <= MAX_CHAT_LENGTH ? { t: 'chat', text } : null;
}
