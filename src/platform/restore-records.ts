import { readRevision, recordCopies, writeRevision } from './record-copies';
import { EARLIER_COPY_KEY, takeEarlierCopy } from './settings-storage';

/** A browser's database may never answer, and the application waits for it. */
const LIMIT_MS = 5_000;

/**
 * Puts back what a crash has kept out of key-value storage, removals included. Has to end before
 * any module reads its records.
 */
export async function restoreRecords(): Promise<void> {
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, LIMIT_MS));
  try {
    const copies = await Promise.race([recordCopies.entries(), late]);
    if (!copies) return;
    // Read after the copies, because another tab may be writing.
    const known = readRevision();
    let newest = known;
    for (const [key, { text, revision }] of copies) {
      if (text === undefined || revision <= known) continue;
      if (text === null) localStorage.removeItem(key);
      else localStorage.setItem(key, text);
      newest = Math.max(newest, revision);
    }
    if (newest > known) writeRevision(newest);
    const earlier = copies.get(EARLIER_COPY_KEY);
    if (!earlier) return;
    takeEarlierCopy(earlier);
    await recordCopies.delete(EARLIER_COPY_KEY);
  } catch {
    // Where storage is missing, full or forbidden, the records are what they are.
  }
}
