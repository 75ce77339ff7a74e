import type { XmlElement } from '../chats/stanza';
import { appLog } from '../platform/log';
import type { IqAnswer, XmppClient } from './client';
import type { SessionGuard } from './guard';

export interface OnlineSession {
  /** The own full JID. */
  jid: string;
  client: XmppClient;
  /** Of this session; steps that wait ask it. */
  guard: SessionGuard;
}

type Step = () => void | Promise<void>;

/** Says whether it took the stanza; it decides at once, even when its work goes on. */
export type StanzaRoute = (stanza: XmlElement) => boolean;

export interface IqRequestRoute {
  type: 'get' | 'set';
  xmlns: string;
  name: string;
  answer(iq: XmlElement): IqAnswer | Promise<IqAnswer>;
}

/**
 * What happens across features, in order. `src/app` writes the lists down and hands them over at
 * start. A step that fails is logged, and the others run all the same.
 */
export interface SessionPlan {
  /** Each connect, before anything is sent. */
  connecting: readonly ((accountJid: string) => void)[];
  /** A session is online. A step that returns a promise holds up the ones after it. */
  online: readonly ((session: OnlineSession) => void | Promise<void>)[];
  /** The line is gone or about to be closed: what was true of it no longer is. */
  connectionEnd: readonly Step[];
  /** Another account comes, or nobody: everything kept for this one is dropped. */
  accountReset: readonly Step[];
  /** The user logs out; the account is still there. */
  logout: readonly Step[];
  /** Offered one after another until one takes it. */
  presence: readonly StanzaRoute[];
  message: readonly StanzaRoute[];
  iqError: readonly StanzaRoute[];
  /** Answers to requests of others besides those that the session gives itself. */
  requests: readonly IqRequestRoute[];
  /** Told again and again whether the server is heard, for a shell that keeps the app awake. */
  noteAlive: (alive: boolean) => void;
}

const plan: SessionPlan = {
  connecting: [],
  online: [],
  connectionEnd: [],
  accountReset: [],
  logout: [],
  presence: [],
  message: [],
  iqError: [],
  requests: [],
  noteAlive: () => {},
};

export const sessionPlan: Readonly<SessionPlan> = plan;

export function provideSessionPlan(lists: Partial<SessionPlan>): void {
  Object.assign(plan, lists);
}

/** Starts every step in order; resolves when all have ended, and never fails. */
export async function runSteps(steps: readonly Step[]): Promise<void> {
  const ends = steps.map(async (step) => step());
  for (const end of await Promise.allSettled(ends)) {
    if (end.status === 'rejected') appLog.warn('app', 'session step failed', end.reason);
  }
}
