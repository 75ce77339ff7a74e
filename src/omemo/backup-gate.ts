import { create } from 'zustand';

export const BACKUP_GATE_TIMEOUT_MS = 120_000;

/** Where the keys of an account come from that has none on this device, or none that can be read. */
export type BackupChoice = 'restored' | 'new';

interface BackupGate {
  account: string;
  /** There are keys, but they can't be read. */
  isUnreadable: boolean;
  /** The user wants to see whether the keys come back, and can return to the question. */
  isPostponed: boolean;
  choice: Promise<BackupChoice>;
  settle(choice: BackupChoice): void;
}

/** The one question that may be open; the dialog shows it. */
export const useBackupGate = create<{ gate: BackupGate | null }>()(() => ({ gate: null }));

/** The user has not chosen in time. The question stays open, and the answer still counts. */
export class BackupGateTimeout extends Error {
  override readonly name = 'BackupGateTimeout';

  constructor(readonly lateChoice: Promise<BackupChoice>) {
    super('backup gate timeout');
  }
}

/** Asks the user; whoever asks for the same account meanwhile waits for the same answer. */
export async function waitBackupChoice(account: string): Promise<BackupChoice> {
  const { choice } = openGate(account.toLowerCase(), false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new BackupGateTimeout(choice)), BACKUP_GATE_TIMEOUT_MS);
  });
  try {
    return await Promise.race([choice, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

/** Asks whether to go on without the keys that can't be read. The answer may never come. */
export function askToReplaceKeys(account: string): Promise<BackupChoice> {
  return openGate(account.toLowerCase(), true).choice;
}

export function resolveBackupGate(choice: BackupChoice): void {
  const { gate } = useBackupGate.getState();
  useBackupGate.setState({ gate: null });
  gate?.settle(choice);
}

export function postponeBackupGate(isPostponed: boolean): void {
  const { gate } = useBackupGate.getState();
  if (gate) useBackupGate.setState({ gate: { ...gate, isPostponed } });
}

/** The account has left or has its keys, and nobody waits for an answer any more. */
export function closeBackupGate(account: string): void {
  if (useBackupGate.getState().gate?.account === account) useBackupGate.setState({ gate: null });
}

function openGate(account: string, isUnreadable: boolean): BackupGate {
  const { gate: open } = useBackupGate.getState();
  if (open?.account === account && open.isUnreadable === isUnreadable) return open;
  let settle: BackupGate['settle'] = () => {};
  const choice = new Promise<BackupChoice>((resolve) => {
    settle = resolve;
  });
  const gate = { account, isUnreadable, isPostponed: false, choice, settle };
  useBackupGate.setState({ gate });
  return gate;
}
