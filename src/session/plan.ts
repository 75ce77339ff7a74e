import type { XmlElement } from '../chats/stanza';
import type { BareJid } from '../common/jid';
import type { Steps } from '../platform/steps';
import type { IqAnswer, XmppClient } from './client';
import type { SessionGuard } from './guard';

export interface OnlineSession {
  /** The own full JID. */
  jid: string;
  client: XmppClient;
  /** Of this session; steps that wait ask it. */
  guard: SessionGuard;
}

/** Says whether it took the stanza; it decides at once, even when its work goes on. */
export type StanzaRoute = (stanza: XmlElement) => boolean;

export interface IqRequestRoute {
  type: 'get' | 'set';
  xmlns: string;
  name: string;
  answer(iq: XmlElement): IqAnswer | Promise<IqAnswer>;
}

/** What happens on a connection, and with it. */
export interface SessionPlan {
  /** A session is online. A step that returns a promise holds up the ones after it. */
  online: Steps<[session: OnlineSession]>;
  /** The line is gone or about to be closed: what was true of it no longer is. */
  connectionEnd: Steps;
  /** Another account comes, or nobody: everything kept for this one is dropped. */
  accountReset: Steps;
  /** The user is about to log out, and others have to hear of it. */
  goodbye: Steps;
  /** The user logs out; the account is still there. */
  logout: Steps;
  /** Somebody has come onto the list of people, or is named otherwise there. */
  peopleChanged: Steps;
  /** The user takes somebody off the list of people, here or on another device. */
  personRemoved: Steps<[person: BareJid]>;
  /** Offered one after another until one takes it. */
  presence: readonly StanzaRoute[];
  message: readonly StanzaRoute[];
  /** Answers to requests of others besides those that the session gives itself. */
  requests: readonly IqRequestRoute[];
  /** Told again and again whether the server is heard, for a shell that keeps the app awake. */
  noteAlive: Steps<[alive: boolean]>;
}

export const sessionPlan: SessionPlan = {
  online: [],
  connectionEnd: [],
  accountReset: [],
  goodbye: [],
  logout: [],
  peopleChanged: [],
  personRemoved: [],
  presence: [],
  message: [],
  requests: [],
  noteAlive: [],
};
