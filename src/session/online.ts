import { NS, type XmlElement } from '../chats/stanza';
import { useSession } from '../chats/store';
import { mayHearOfUser } from '../chats/unanswered';
import { bareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { clientDiscoInfo } from './disco';
import type { SessionGuard } from './guard';
import { startXmppPing } from './keep-alive';
import { type IqRequestRoute, type OnlineSession, sessionPlan } from './plan';
import { clearReconnectTimer, resetReconnectAttempts } from './reconnect';
import { refusal } from './refusal';
import { noteSessionUp } from './resume-stats';
import { answerRosterPush, ROSTER_NS } from './roster';
import { setLocalJid, type XmppClient } from './runtime';

/** Answers that don't depend on any feature. Calls are only taken sealed, never as plain Jingle. */
const OWN_REQUESTS: readonly IqRequestRoute[] = [
  { type: 'get', xmlns: NS.PING, name: 'ping', answer: () => true },
  {
    type: 'get',
    xmlns: NS.DISCO_INFO,
    name: 'query',
    answer: (iq) => clientDiscoInfo(iq.getChild('query')?.attrs.node),
  },
  { type: 'set', xmlns: ROSTER_NS, name: 'query', answer: answerRosterPush },
  { type: 'set', xmlns: NS.JINGLE, name: 'jingle', answer: () => refusal('not-authorized') },
];

/** Any answer tells that this device is on, so a stranger gets the one that servers give for it. */
const TO_NO_STRANGER = OWN_REQUESTS.map((route) => ({
  ...route,
  answer: (iq: XmlElement) => {
    const { from = '' } = iq.attrs;
    return !from.includes('@') || mayHearOfUser(bareJid(from)) ? route.answer(iq) : undefined;
  },
}));

/** Registers all answers to requests. Those of a client that was replaced know nothing. */
export function answerRequests(client: XmppClient, guard: SessionGuard): void {
  for (const { type, xmlns, name, answer } of [...TO_NO_STRANGER, ...sessionPlan.requests]) {
    client.iqCallee[type](xmlns, name, (iq) => (guard.current() ? answer(iq) : undefined));
  }
}

/** Takes a new session online and then lets every feature catch up, in the order of the plan. */
export async function goOnline(session: OnlineSession): Promise<void> {
  const { jid, client, guard } = session;
  appLog.info('xmpp', 'online', { jid });
  noteSessionUp(client.streamManagement);
  setLocalJid(jid);
  resetReconnectAttempts();
  clearReconnectTimer();
  useSession.getState().setOnline(jid);
  startXmppPing();
  for (const step of sessionPlan.online) {
    try {
      await step(session);
    } catch (error) {
      appLog.warn('xmpp', 'online step failed', error);
    }
    if (!guard.current()) return;
  }
}
