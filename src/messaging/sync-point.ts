import { bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { readStoredJson, storedText } from '../platform/stored-text';
import { NS, type XmlElement } from '../session/stanza';

/** Up to where this device knows the account's archive. */
export interface MamSyncPoint {
  /** Archive id of the newest message between people that was taken in. */
  lastId?: string;
  lastTs?: number;
}

export function readMamSyncPoint(account: string): MamSyncPoint {
  const stored = readStoredJson(storedText, storageKey(account));
  if (!isRecord(stored)) return {};
  const { lastId, lastTs } = stored;
  return {
    ...(typeof lastId === 'string' && lastId && { lastId }),
    ...(Number.isFinite(lastTs) && { lastTs: Number(lastTs) }),
  };
}

/** The point only moves forward in time. */
export function mergeMamSyncPoint(stored: MamSyncPoint, update: MamSyncPoint): MamSyncPoint {
  const [storedTs, updateTs] = [stored.lastTs ?? 0, update.lastTs ?? 0];
  if (updateTs < storedTs) return stored;
  const lastId = update.lastId ?? stored.lastId;
  return { ...(lastId && { lastId }), ...(updateTs && { lastTs: updateTs }) };
}

export function advanceMamSyncPoint(account: string, update: MamSyncPoint): void {
  const point = mergeMamSyncPoint(readMamSyncPoint(account), update);
  if (point.lastId || point.lastTs) storedText.write(storageKey(account), JSON.stringify(point));
}

/** The id under which the account's own archive keeps a message; others' ids mean nothing there. */
export function archiveStanzaId(message: XmlElement, account: string): string | undefined {
  return message
    .getChildren('stanza-id', NS.SID)
    .find(({ attrs }) => bareJid(attrs.by ?? '') === bareJid(account))?.attrs.id;
}

function storageKey(account: string): string {
  return `ruredazidar-mam-sync:${bareJid(account)}`;
}
