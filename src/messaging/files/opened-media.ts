import { MOST_IN_MEMORY } from './file-store';

/** So much stays of files that nobody sees at the moment, for whoever scrolls back. */
const MOST_UNSEEN_BYTES = 100 * 1024 * 1024;
/** Large files lie on the disk, which has more room. */
const DISK_SHARE = 1 / 20;

export interface OpenedFile {
  file: Blob;
  /** For pictures and players. */
  src: string;
}

/** The files that are ready, by link, those that were seen longest ago first. */
const opened = new Map<string, OpenedFile>();
/** How many places show, play or save the file of a link. */
const holders = new Map<string, number>();

/** `shown`: what pictures and players get of it. */
export function addOpenedMedia(link: string, file: Blob, shown = file): OpenedFile {
  const entry = { file, src: URL.createObjectURL(shown) };
  opened.set(link, entry);
  releaseUnseen();
  return entry;
}

export function openedMedia(link: string): OpenedFile | undefined {
  return opened.get(link);
}

/**
 * Keeps the file of a link ready while somebody shows, plays or saves it; begin before it is
 * fetched, and call the answer once at the end.
 */
export function holdMedia(link: string): () => void {
  holders.set(link, (holders.get(link) ?? 0) + 1);
  return () => {
    const others = (holders.get(link) ?? 1) - 1;
    if (others > 0) {
      holders.set(link, others);
      return;
    }
    holders.delete(link);
    const entry = opened.get(link);
    if (!entry) return;
    opened.delete(link);
    opened.set(link, entry);
    releaseUnseen();
  };
}

/** Forgets every file; their object links lead nowhere from now on. */
export function releaseOpenedMedia(): void {
  for (const link of [...opened.keys()]) release(link);
}

/** The one seen last stays, however large it is. */
function releaseUnseen(): void {
  const unseen = [...opened].filter(([link]) => !holders.has(link));
  let bytes = unseen.reduce((sum, [, { file }]) => sum + costOf(file), 0);
  for (const [link, { file }] of unseen.slice(0, -1)) {
    if (bytes <= MOST_UNSEEN_BYTES) break;
    bytes -= costOf(file);
    release(link);
  }
}

function costOf({ size }: Blob): number {
  return size > MOST_IN_MEMORY ? size * DISK_SHARE : size;
}

function release(link: string): void {
  const entry = opened.get(link);
  if (entry) URL.revokeObjectURL(entry.src);
  opened.delete(link);
}
