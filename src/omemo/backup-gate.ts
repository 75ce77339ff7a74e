import { create } from 'zustand';

export const BACKUP_GATE_TIMEOUT_MS = 120_000;

/** Where the keys of an account come from that has none on this device. */
export type BackupChoice = 'restored' | 'new';

interface BackupGate {
  account: string;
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
  const { choice } = openGate(account.toLowerCase());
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

export const isBackupGateOpen = (): boolean => useBackupGate.getState().gate !== null;

export function resolveBackupGate(choice: BackupChoice): void {
  const { gate } = useBackupGate.getState();
  useBackupGate.setState({ gate: null });
  gate?.settle(choice);
}

/** The account has left, and nobody waits for an answer any more. */
export function closeBackupGate(account: string): void {
  if (useBackupGate.getState().gate?.account === account) useBackupGate.setState({ gate: null });
}

function openGate(account: string): BackupGate {
  const { gate: open } = useBackupGate.getState();
  if (open?.account === account) return open;
  let settle: BackupGate['settle'] = () => {};
  const choice = new Promise<BackupChoice>((resolve) => {
    settle = resolve;
  });
  const gate = { account, choice, settle };
  useBackupGate.setState({ gate });
  return gate;
}
