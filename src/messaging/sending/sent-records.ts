import { perAccount } from '../../chats/account';
import type { BareJid } from '../../common/jid';
import { isRecord } from '../../common/record';

const MAX_KEPT = 50;

/** A text that was sealed for a person's clients, and stands in no chat. */
interface SentRecord {
  /** Under which it has left. */
  id: string;
  peer: BareJid;
  text: string;
}

const sentRecords = perAccount(({ record }) => record('orvanta.sentRecords.v1:', readRecords));

/** If it doesn't open there, it may be asked for once more. */
export function noteSentRecord(sent: SentRecord): void {
  const records = sentRecords();
  records.write([...records.read(), sent].slice(-MAX_KEPT));
}

/** Nothing of what they hadn't read is for them any more. */
export function dropSentRecords(peer: BareJid): void {
  const records = sentRecords();
  records.write(records.read().filter((sent) => sent.peer !== peer));
}

export function findSentRecord(peer: BareJid, id: string): SentRecord | undefined {
  return sentRecords()
    .read()
    .find((sent) => sent.peer === peer && sent.id === id);
}

function readRecords(stored: unknown): readonly SentRecord[] {
  return Array.isArray(stored) ? stored.filter(isSentRecord) : [];
}

function isSentRecord(value: unknown): value is SentRecord {
  return (
    isRecord(value) && [value.id, value.peer, value.text].every((text) => typeof text === 'string')
  );
}
