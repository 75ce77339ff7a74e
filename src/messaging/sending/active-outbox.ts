import type { BareJid } from '../../common/jid';
import type { DropResult, TextOutbox } from './outbox';
import type { OutboxItem, OutgoingMessage } from './outbox-items';

/** The outbox of this client, for everybody who only knows a message or a chat. */
let active: TextOutbox | null = null;

export function becomeActive(outbox: TextOutbox): void {
  active = outbox;
}

export function leaveActive(outbox: TextOutbox): void {
  if (active === outbox) active = null;
}

/** Edits or deletes an own message; `hasLeft` is false for one that only waits in the queue. */
export function changeOwnText<Result>(
  id: string,
  change: (hasLeft: boolean) => Promise<Result>,
): Promise<Result> {
  return active ? active.hold(id, change) : change(true);
}

export function rewordQueuedText(id: string, body: string): void {
  active?.reword(id, body);
}

export function noteTextArrived(id: string): void {
  active?.noteArrived(id);
}

export function isPendingText(id: string): boolean {
  return active?.find(id) !== undefined;
}

/** Nobody else can have it yet. */
export function isOnlyQueued(id: string): boolean {
  const item = active?.find(id);
  return item !== undefined && !item.hasLeft && item.phase !== 'sending';
}

export function queueMessage(message: OutgoingMessage): void {
  active?.enqueue(message);
  void active?.flush();
}

export function dropQueuedText(id: string): DropResult {
  return active?.drop(id) ?? 'none';
}

export function dropQueuedChat(jid: BareJid): number {
  return active?.dropChat(jid) ?? 0;
}

export function giveUpQueued(reason: string): readonly OutboxItem[] {
  return active?.giveUp(reason) ?? [];
}

export function hurryQueuedText(): void {
  active?.hurry();
}

export function flushActiveTextOutbox(): void {
  void active?.flush();
}
