import { currentAccount } from '../../chats/account';
import { noteTakeover } from '../../chats/first-look';
import { ownValue } from '../../common/record';
import { accountNotes } from '../../notes/notes-store';
import { resolveBackupGate, useBackupGate } from '../../omemo/backup-gate';
import { omemoManager } from '../../omemo/manager';
import { peopleWithSessions } from '../../omemo/restored-keys';
import { restoreRoomRecipients } from '../../omemo/room-recipients';
import { cryptoWorker } from '../../omemo/worker-client';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { type HistoryPlace, historyPlace, importHistory } from '../archive/history-transfer';
import { messagingPlan } from '../plan';
import type { BackupContents } from './backup-file';

/** What became of a file besides its chats, which have come in any case. */
export interface Restored {
  /** This device had other keys before, and keeps them. */
  keepsOwnKeys: boolean;
  history: 'none' | HistoryPlace;
  notes: 'none' | 'ok' | 'broken' | 'quota' | 'error';
}

/** Puts the keys and the chats of a file in their places. Encryption goes on with them at once. */
export async function restoreBackup(contents: BackupContents): Promise<Restored> {
  const account = currentAccount();
  if (!account.jid) throw new Failure('logged_out');
  if (contents.account !== account.jid) {
    const accounts = `${contents.account}, а вход как ${account.jid}`;
    throw new Failure('backup_of_other_account', accounts);
  }
  const isRestored = await cryptoWorker.restoreIdentitySnapshot(account.jid, contents.identity);
  if (!account.isCurrent()) throw new Failure('backup_account_changed');
  if (isRestored) noteTakeover();
  await importHistory(contents.chats);
  if (!account.isCurrent()) throw new Failure('backup_account_changed');
  restoreRoomRecipients(account.jid, contents.readers);
  await restoreMoved(contents.records);
  if (isRestored) goOnWithKeys(account.jid, peopleWithSessions(contents.identity));
  const notes = await restoreNotes(contents.notes);
  return {
    keepsOwnKeys: !isRestored,
    history: Object.keys(contents.chats).length > 0 ? await historyPlace() : 'none',
    notes,
  };
}

/** Keys and chats are there; nothing else may stop them now. */
async function restoreMoved(records: BackupContents['records']): Promise<void> {
  for (const [name, { restore }] of Object.entries(messagingPlan.movedRecords)) {
    await restore(ownValue(records, name)).catch((error) => {
      appLog.warn('backup', 'record not restored', { name, error });
    });
  }
}

async function restoreNotes(notes: BackupContents['notes']): Promise<Restored['notes']> {
  if (typeof notes === 'string') return notes;
  return (await accountNotes().merge(notes)) ?? 'ok';
}

/** The start-up tells of its own failures, and tries again by itself. */
function goOnWithKeys(account: string, people: readonly string[]): void {
  if (useBackupGate.getState().gate) resolveBackupGate('restored');
  else void omemoManager.reinit(account).catch(() => {});
  omemoManager.renewSessions(people).catch((error) => {
    appLog.warn('backup', 'sessions not renewed yet', error);
  });
}
