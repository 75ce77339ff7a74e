import { pingNow } from './keep-alive';
import { getXmpp } from './runtime';

const ANSWER_MS = 300;
/** Browsers, too, need a while in a new network before they know their address there. */
const LATE_ANSWER_MS = 1_500;
/** Many servers take no more than 10 KB a second, and what waits for them goes before the question. */
const SLOWEST_CHARS_PER_MS = 10;
/** What was begun in a network that is gone would wait there. */
const OPENING_MS = 2_500;

let latest: WebSocket | undefined;

/**
 * A new line to the server, if the present one has died without a word, as it does when the network has
 * become another one: it stays silent while the new one opens. On a slow network both take their time.
 */
export async function replaceDeadLine(service: string): Promise<WebSocket | null> {
  const busyMs = (getXmpp()?.untakenChars() ?? 0) / SLOWEST_CHARS_PER_MS;
  const answered = pingNow().then(() => true);
  const answersWithin = (ms: number) =>
    Promise.race([answered, new Promise<false>((resolve) => setTimeout(resolve, ms, false))]);
  let isAnswered = await answersWithin(ANSWER_MS);
  while (!isAnswered) {
    latest?.close();
    const line = new WebSocket(service, 'xmpp');
    latest = line;
    const opened = new Promise<false>((resolve) => {
      line.onopen = () => resolve(false);
    });
    isAnswered = await Promise.race([opened, answersWithin(OPENING_MS)]);
    const isOpen = line.readyState === line.OPEN;
    // Whoever has asked since then goes on looking.
    const isOver = isOpen || latest !== line;
    if (isOpen) latest = undefined;
    if (isOpen && !isAnswered && !(await answersWithin(LATE_ANSWER_MS + busyMs))) return line;
    line.close();
    if (isOver) return null;
  }
  return null;
}
