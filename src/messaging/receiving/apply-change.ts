import { sha256 } from '@noble/hashes/sha2.js';
import { perAccount } from '../../chats/account';
import { forgotten } from '../../chats/forgotten';
import { idInArchive } from '../../chats/message-ids';
import { isFuture, serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { bytesToBase64 } from '../../common/bytes';
import { type BareJid, bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import type { MessageChange } from '../sending/payloads';

/** Many archives know whole seconds only, and a live edit has the time of this device. */
const SAME_TIME_MS = 2000;
/** In characters, of all changes that wait together: other records need the storage too. */
const MOST_EARLY = 300_000;
/** Of a change besides what it says. */
const EARLY_SIZE = 500;

/** What somebody proven has done to a message. */
export interface ProvenChange {
  /** Its own id. */
  id: string;
  peer: BareJid;
  author: BareJid;
  /** When it was done, in the server's time. */
  at: number;
  /** It didn't open when it came, so the order in which changes come says nothing about it. */
  isLate?: boolean;
  /** The members of the room who haven't heard of it. */
  hiddenFrom?: readonly string[];
  /** Done on a device of theirs that the user has refused. */
  isFromRefused?: boolean;
  change: MessageChange;
}

/** Changes of messages that aren't here yet: people scroll up, and then they have to be right. */
const early = perAccount(({ record }) => record('orvanta.earlyChanges.v1:', readChanges));

useSession.subscribe(({ messages }, before) => {
  if (messages !== before.messages && early().read().length > 0) applyEarly();
});

/** Changes a message, now or when it comes. An older change never wins over a newer one. */
export function applyChange(proven: ProvenChange): void {
  const { id, peer, author, change } = proven;
  if (apply(proven) || isForgotten(peer, change.targetId)) return;
  const isSame = (other: ProvenChange) =>
    other.id === id && other.author === author && other.peer === peer;
  const others = early()
    .read()
    .filter((other) => !isSame(other));
  early().write(withinReason([...others, proven]), true);
}

/** When it gets too much, the oldest goes of whoever has said most: nobody crowds out the others. */
function withinReason(waiting: readonly ProvenChange[]): readonly ProvenChange[] {
  const sizes = new Map<BareJid, number>();
  for (const { author, change } of waiting) {
    const size = EARLY_SIZE + JSON.stringify(change).length;
    sizes.set(author, (sizes.get(author) ?? 0) + size);
  }
  const [[most, size] = [], ...others] = [...sizes].sort(([, a], [, b]) => b - a);
  const total = others.reduce((sum, [, other]) => sum + other, size ?? 0);
  if (total <= MOST_EARLY) return waiting;
  const oldest = waiting.findIndex(({ author }) => author === most);
  return withinReason(waiting.toSpliced(oldest, 1));
}

function applyEarly(): void {
  const waiting = early().read();
  const found = waiting.filter(findTarget);
  if (found.length === 0) return;
  // First, because each changed message leads here once more.
  early().write(
    waiting.filter((proven) => !found.includes(proven)),
    true,
  );
  for (const proven of found) apply(proven);
}

/** false when the message isn't here. */
function apply(proven: ProvenChange): boolean {
  const { peer, author, at, isLate, hiddenFrom, isFromRefused, change } = proven;
  const { setMessageReactions, applyMessageCorrection, markMessageRetracted } =
    useSession.getState();
  const message = findTarget({ peer, change });
  if (!message) return false;
  const { id, retracted } = message;
  const editId = nameHere(editIdOf(proven), message);
  // A clock was wrong then, and nothing would ever be newer.
  const editedAt = isFuture(message.editedAt ?? 0) ? 0 : (message.editedAt ?? 0);
  if (isFromRefused && !message.isFromRefused) {
    // Whoever has somebody's stolen device now changes nothing but what was written there since.
  } else if (change.kind === 'react') {
    const seenEdit = change.seenEdit && nameHere(change.seenEdit, message);
    setMessageReactions(peer, id, author, change.emojis, at, seenEdit);
  } else if (author !== authorOf(message)) {
    // Nobody else changes their words.
  } else if (change.kind === 'retract') {
    const missed = message.hiddenFrom ?? [];
    markMessageRetracted(
      peer,
      id,
      hiddenFrom?.filter((person) => !missed.includes(person)),
    );
  } else if (!retracted && message.editId === editId) {
    // On a slow line it came late, and the archive knows when it was sent: the next one was later than that.
    if (at < editedAt) {
      const { openedAt } = message;
      applyMessageCorrection(peer, id, change.body, at, { openedAt, editId });
    }
  } else if (!retracted && at + (isLate ? 0 : SAME_TIME_MS) >= editedAt) {
    // Whoever answered before has not agreed to it, whatever time it claims.
    const openedAt = isLate ? serverNow() : undefined;
    const facts = { openedAt, hiddenFrom, editId };
    applyMessageCorrection(peer, id, change.body, Math.max(at, editedAt), facts);
  }
  return true;
}

/**
 * Reactions name the edit that they were given to. Its words are part of the name: its author could send
 * others under the same id, and everybody would have agreed to them.
 */
function editIdOf({ id, change }: ProvenChange): string {
  const words = change.kind === 'edit' ? change.body : '';
  const hash = bytesToBase64(sha256(new TextEncoder().encode(words)).subarray(0, 16));
  return `${id.replaceAll(' ', '')} ${hash}`;
}

/** What the message calls an edit. Older versions name it by its id alone. */
function nameHere(edit: string, { editId: known = '' }: ChatMessage): string {
  const isSame = edit.split(' ')[0] === known || edit === known.split(' ')[0];
  return isSame ? known : edit;
}

function findTarget({ peer, change }: Pick<ProvenChange, 'peer' | 'change'>) {
  const { findMessage } = useSession.getState();
  const named = findMessage(peer, change.targetId);
  if (change.kind !== 'react' || !change.idInRoom) return named;
  return (
    findMessage(peer, change.idInRoom) ?? (named && idInArchive(named, peer) ? undefined : named)
  );
}

/** Whose proven words may change the message; nobody's where its own author isn't proven. */
function authorOf({ mine, authenticatedSender, mucNick, from }: ChatMessage): BareJid | null {
  if (mine) return useSession.getState().jid;
  const author = authenticatedSender || (mucNick ? '' : from);
  return author ? bareJid(author) : null;
}

/** The user has deleted it here, so it won't come. */
function isForgotten(peer: BareJid, id: string): boolean {
  const ts = Number.POSITIVE_INFINITY;
  return forgotten().has(peer, { id, from: peer, to: peer, body: '', mine: false, ts });
}

function readChanges(stored: unknown): readonly ProvenChange[] {
  return Array.isArray(stored) ? stored.filter(isChange) : [];
}

function isChange(value: unknown): value is ProvenChange {
  return (
    isRecord(value) &&
    [value.id, value.peer, value.author].every((text) => typeof text === 'string') &&
    typeof value.at === 'number' &&
    isRecord(value.change) &&
    typeof value.change.targetId === 'string'
  );
}
