import { runSteps } from '../platform/steps';
import { stopXmppPing } from './keep-alive';
import { sessionPlan } from './plan';
import { getXmpp, setXmpp } from './runtime';

let closing = Promise.resolve();

/**
 * Closes the line, if there is one. Whoever calls while it is being closed waits for the same end,
 * which touches nothing that came after it.
 */
export function closeCurrentClient(): Promise<void> {
  const client = getXmpp();
  if (client) {
    setXmpp(null);
    stopXmppPing();
    void runSteps(sessionPlan.connectionEnd);
    closing = client.stop();
  }
  return closing;
}

/** The same for a line that has died: nobody there would answer the goodbye. */
export function dropCurrentClient(): void {
  void closeCurrentClient();
  closing = Promise.resolve();
}
