import { perAccount } from '../../chats/account';
import type { BareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import type { MessageAction } from './payloads';

const MAX_KEPT = 200;
const KINDS: readonly unknown[] = ['edit', 'retract'] satisfies MessageAction['kind'][];

/** An edit or a deletion that has left, under its own id. What it says stands in the message. */
interface SentChange extends Pick<MessageAction, 'kind' | 'targetId'> {
  id: string;
  peer: BareJid;
}

const sentChanges = perAccount(({ record }) => record('orvanta.sentChanges.v1:', readChanges));

/** Its readers may ask for it once more. */
export function noteSentChange({ id, peer, kind, targetId }: SentChange): void {
  const changes = sentChanges();
  changes.write([...changes.read(), { id, peer, kind, targetId }].slice(-MAX_KEPT));
}

/** The last change of the message that this one has changed. */
export function latestSentChange(peer: BareJid, id: string): SentChange | undefined {
  const changes = sentChanges()
    .read()
    .filter((change) => change.peer === peer);
  const asked = changes.find((change) => change.id === id);
  return asked && changes.findLast(({ targetId }) => targetId === asked.targetId);
}

function readChanges(stored: unknown): readonly SentChange[] {
  return Array.isArray(stored) ? stored.filter(isChange) : [];
}

function isChange(value: unknown): value is SentChange {
  return (
    isRecord(value) &&
    KINDS.includes(value.kind) &&
    [value.id, value.peer, value.targetId].every((text) => typeof text === 'string')
  );
}
