/*
 * Shows the user's own reactions for a moment. A reaction has to pass the rate limit, then joins
 * the list in the store and sets a timer that takes it out again.
 */
import { rateLimit } from '../common/rate-limit';
import { DONE, NOT_ACTIVE, type RoomsResult, refusal } from './result';
import { newRoomsId, roomsStore } from './store';

/** So long a reaction is shown. */
export const REACTION_MS = 2600;
export const REACTION_EMOJIS = ['\u2764\ufe0f', '😂', '👏', '🔥', '😮', '😢'] as const;
const MAX_REACTIONS = 30;

/**
 * The times of accepted reactions, kept outside the store. A refusal leaves them as they were, so
 * trying too often doesn't lengthen the wait.
 */
let stamps: readonly number[] = [];

export function sendReaction(emoji: string): RoomsResult {
  const { channelId, displayName } = roomsStore.getState();
  if (channelId === null) return NOT_ACTIVE;
  const allowed = rateLimit(stamps, Date.now(), 3000, 6);
  if (!allowed) return refusal('Не так часто: реакции – не больше шести за три секунды.');
  stamps = allowed;
  addReaction(emoji, `${displayName} (вы)`);
  return DONE;
}

function addReaction(emoji: string, name: string): void {
  const reaction = { id: newRoomsId(), emoji, name, at: Date.now() };
  roomsStore.setState(({ reactions }) => ({
    reactions: [...reactions, reaction].slice(-MAX_REACTIONS),
  }));
  setTimeout(() => {
    // Compares the object itself, so equal emojis sent in a row each last their full time. One
    // already pushed out by the cap is simply not found.
    roomsStore.setState(({ reactions }) => ({
      reactions: reactions.filter((other) => other !== reaction),
    }));
  }, REACTION_MS);
}
