import { holdCopies, readRevision, recordCopies, writeRevision } from './record-copies';
import { EARLIER_COPY_KEY, takeEarlierCopy } from './settings-storage';

/** A browser's database may never answer, and the application waits for it. */
const LIMIT_MS = 5_000;
const SPACE_CHECK_MS = 5_000;

/**
 * Puts back what a crash has kept out of key-value storage, removals included. Has to end before
 * any module reads its records.
 */
export async function restoreRecords(startAgain = () => location.reload()): Promise<void> {
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, LIMIT_MS));
  try {
    const copies = await Promise.race([recordCopies.entries(), late]);
    if (!copies) return;
    // Read after the copies, because another tab may be writing.
    const known = readRevision();
    let newest = known;
    for (const [key, { text, revision }] of copies) {
      if (text === undefined || revision <= known) continue;
      // Where nothing was known, what is there has been written on a full disk.
      if (text === null && known === 0) continue;
      if (text === null) localStorage.removeItem(key);
      else localStorage.setItem(key, text);
      newest = Math.max(newest, revision);
    }
    if (newest > known) writeRevision(newest);
    const earlier = copies.get(EARLIER_COPY_KEY);
    if (!earlier) return;
    takeEarlierCopy(earlier);
    await recordCopies.delete(EARLIER_COPY_KEY);
  } catch (error) {
    // Where storage is missing or forbidden, the records are what they are.
    if (isDiskFull(error) && readRevision() === 0) void waitForSpace(startAgain);
  }
}

/**
 * On a full disk the browser may begin with an empty key-value storage, and can't open the database.
 * The copies must outlive that: the application goes on without its records until there is space.
 */
async function waitForSpace(startAgain: () => void): Promise<void> {
  holdCopies();
  for (;;) {
    await new Promise((resolve) => setTimeout(resolve, SPACE_CHECK_MS));
    try {
      await recordCopies.entries();
      break;
    } catch {
      // Still full.
    }
  }
  startAgain();
}

function isDiskFull(error: unknown): boolean {
  return error instanceof DOMException && error.name === 'QuotaExceededError';
}
