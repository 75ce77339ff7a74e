import { serverNow } from '../chats/server-clock';
import { NS, newStanzaId, xml } from '../chats/stanza';
import { runSteps } from '../platform/steps';
import type { XmppClient } from './client';
import { sessionPlan } from './plan';
import { getXmpp } from './runtime';
import { StanzaRefusal } from './stanza-refusal';

const PING_INTERVAL_MS = 25_000;
const PING_TIMEOUT_MS = 15_000;
const ALIVE_NOTE_INTERVAL_MS = 15_000;

let timers: ReturnType<typeof setInterval>[] = [];
let heardUpTo = 0;

/** All that the server had for this device by then has come, in its own time. */
export function lastHeardAt(): number {
  return heardUpTo;
}

/** A line can die without a word, so the server is asked again and again. */
export function startXmppPing(): void {
  clearTimers();
  void runSteps(sessionPlan.noteAlive, true);
  timers = [
    setInterval(
      () => void runSteps(sessionPlan.noteAlive, getXmpp() !== null),
      ALIVE_NOTE_INTERVAL_MS,
    ),
    setInterval(() => void pingNow(), PING_INTERVAL_MS),
  ];
}

export function stopXmppPing(): void {
  clearTimers();
  void runSteps(sessionPlan.noteAlive, false);
}

/**
 * After a sleep the line may be dead, and the next regular ping is a long time away. Afterwards a
 * dead line counts as lost.
 */
export async function pingNow(limitMs = PING_TIMEOUT_MS): Promise<void> {
  const client = getXmpp();
  if (client) await ping(client, limitMs);
}

async function ping(client: XmppClient, limitMs: number): Promise<void> {
  const askedAt = performance.now();
  const asked = serverNow();
  const id = newStanzaId('ping-');
  try {
    const request = xml('iq', { type: 'get', id }, xml('ping', { xmlns: NS.PING }));
    await client.iqCaller.request(request, limitMs);
    heardUpTo = asked;
  } catch (error) {
    // On a slow line much may stand before the question, and the server takes one after the other.
    if (error instanceof StanzaRefusal || client.lastTakenAt() > askedAt) return;
    if (client === getXmpp()) void runSteps(sessionPlan.noteAlive, false);
    // Only the client that was asked; its end leads to a reconnect when it is still in use.
    await client.stop();
  }
}

function clearTimers(): void {
  for (const timer of timers) clearInterval(timer);
  timers = [];
}
