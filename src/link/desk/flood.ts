import type { DeskMessage } from './messages';

const SPAN_MS = 10_000;
/** What comes by itself while a pointer moves or a file travels, also when a broken line has held it up. */
const MOST_MOVES = 10_000;
const MOST_CHUNKS = 50_000;
/** Of what somebody presses or writes. */
const MOST_OTHERS = 200;

type Kind = DeskMessage['t'] | undefined;

/**
 * Says of each message whether it may still come, by its kind; undefined where nobody here understands it.
 * So much more can come through the channel that this page would be too busy for the button that ends it.
 */
export function createFloodGuard(now = () => performance.now()): (kind: Kind) => boolean {
  const counts = new Map<Kind, number>();
  let since = now();
  return (kind) => {
    if (now() - since > SPAN_MS) {
      since = now();
      counts.clear();
    }
    const count = (counts.get(kind) ?? 0) + 1;
    counts.set(kind, count);
    return count <= mostOf(kind);
  };
}

function mostOf(kind: Kind): number {
  if (kind === 'chunk') return MOST_CHUNKS;
  return kind === 'ptr' || kind === 'key' || !kind ? MOST_MOVES : MOST_OTHERS;
}
