import { compareNames, cutText } from '../common/text';
import { DONE, NOT_ACTIVE, type RoomsResult, refusal } from './result';
import { newRoomsId, roomsStore } from './store';
import type { CabinChatMessage } from './types';

const LONGEST_TEXT = 2000;
const MAX_MESSAGES = 200;

export function sendCabinChat(text: string, replyTo: string | null = null): RoomsResult {
  const { channelId, chat, selfId, deviceId, displayName } = roomsStore.getState();
  if (channelId === null) return NOT_ACTIVE;
  const said = cutText(text.trim(), LONGEST_TEXT);
  if (!said) return refusal('Пустое сообщение не отправить.');
  // It stands last, also when the clock has been set back since the message before.
  const at = Math.max(Date.now(), (chat.at(-1)?.at ?? 0) + 1);
  const message = {
    ...{ id: newRoomsId(), from: selfId, deviceId, name: displayName },
    ...{ text: said, at, replyTo },
  };
  roomsStore.setState({ chat: mergeCabinChat(chat, [message]) });
  return DONE;
}

/** The last messages by their time, each once. */
export function mergeCabinChat(
  existing: readonly CabinChatMessage[],
  incoming: readonly CabinChatMessage[],
): readonly CabinChatMessage[] {
  // Of two with the same id the last one would count.
  const byId = new Map([...incoming.toReversed(), ...existing].map((item) => [item.id, item]));
  return [...byId.values()]
    .sort((a, b) => a.at - b.at || compareNames(a.id, b.id))
    .slice(-MAX_MESSAGES);
}

/** Whether a text calls somebody: "@" and the name, both at the edge of a word. */
export function mentionsName(text: string, name: string): boolean {
  const called = name.trim();
  if (!called) return false;
  const literal = called.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  return new RegExp(`(?<![\\p{L}\\p{N}_])@${literal}(?![\\p{L}\\p{N}_])`, 'iu').test(text);
}
