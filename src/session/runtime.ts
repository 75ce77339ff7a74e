import { Failure } from '../platform/failure';
import type { XmppClient } from './client';

export type { XmppClient } from './client';

let client: XmppClient | null = null;
let localJid: string | null = null;
let domain: string | null = null;

/** The one live client, or null while there is none. */
export function getXmpp(): XmppClient | null {
  return client;
}

/** The live client, for what the user wants to send now. */
export function requireXmpp(): XmppClient {
  if (!client) throw new Failure('no_line');
  return client;
}

/** Only the connection manager calls this and the other setters. */
export function setXmpp(next: XmppClient | null): void {
  client = next;
}

/** The own full JID of the online session. It stays while the line is down. */
export function getLocalJid(): string | null {
  return localJid;
}

export function setLocalJid(jid: string | null): void {
  localJid = jid;
}

export function getDomain(): string | null {
  return domain;
}

export function setDomain(next: string | null): void {
  domain = next;
}
