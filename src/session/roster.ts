import { currentAccount } from '../chats/account';
import { findContact, isOwnPerson, isRoom } from '../chats/contact-list';
import { isCabinJid } from '../chats/conversation';
import { knownNames } from '../chats/known-names';
import { newStanzaId, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { Contact, RosterSubscription } from '../chats/types';
import { type BareJid, bareJid, jidLocal } from '../common/jid';
import { Failure, type FailureCode } from '../platform/failure';
import { appLog } from '../platform/log';
import { runSteps } from '../platform/steps';
import type { IqAnswer } from './client';
import { sessionGuard } from './guard';
import { type OnlineSession, sessionPlan } from './plan';
import { getXmpp, requireXmpp } from './runtime';
import { StanzaRefusal } from './stanza-refusal';

export const ROSTER_NS = 'jabber:iq:roster';
/** What people do wrong most often when they add somebody, by what servers say of it. */
const MISTAKES: Partial<Record<string, FailureCode>> = {
  'bad-request': 'no_such_address',
  'not-allowed': 'own_address',
};

/** Puts a person on the roster and asks to see their presence. Who has asked for the same, may. */
export async function addContact(jid: BareJid, name?: string): Promise<void> {
  const client = requireXmpp();
  const guard = sessionGuard();
  useSession.getState().allowChatBack(jid);
  const item = xml('item', { jid, name });
  try {
    await client.iqCaller.request(rosterSet(item, newStanzaId('roster')));
  } catch (error) {
    const mistake = error instanceof StanzaRefusal && MISTAKES[error.condition];
    throw mistake ? new Failure(mistake) : error;
  }
  if (!guard.sameAccount()) return;
  if (useSession.getState().subRequests.includes(jid)) await acceptSubRequest(jid);
  else await client.send(xml('presence', { to: jid, type: 'subscribe' }));
  const { contacts, setContacts } = useSession.getState();
  if (guard.sameAccount() && !findContact(contacts, jid)) {
    setContacts([{ jid, name: name || jidLocal(jid) || jid }]);
  }
}

/** Takes a person off the roster. Rooms, cabins and the own account were never on it. */
export async function removeFromRoster(jid: BareJid): Promise<void> {
  const client = requireXmpp();
  if (!canStandOnRoster(jid)) return;
  void runSteps(sessionPlan.personRemoved, jid);
  knownNames().forget(jid);
  try {
    await client.iqCaller.request(rosterRemoveIq(jid, newStanzaId('roster')));
    appLog.info('roster', 'removed', { jid });
  } catch (error) {
    if (!isRosterGoneError(error)) throw error;
    appLog.info('roster', 'remove: not in roster', { jid });
  }
}

export async function acceptSubRequest(jid: BareJid): Promise<void> {
  const client = requireXmpp();
  useSession.getState().allowChatBack(jid);
  await client.send(xml('presence', { to: jid, type: 'subscribed' }));
  await client.send(xml('presence', { to: jid, type: 'subscribe' }));
  useSession.getState().removeSubRequest(jid);
  appLog.info('roster', 'subscription accepted', { jid });
}

export async function declineSubRequest(jid: BareJid): Promise<void> {
  const client = requireXmpp();
  await client.send(xml('presence', { to: jid, type: 'unsubscribed' }));
  useSession.getState().removeSubRequest(jid);
  appLog.info('roster', 'subscription declined', { jid });
}

export function shouldRosterRemove(me: BareJid, jid: string, contact?: Contact): boolean {
  return (
    jid.includes('@') &&
    !jid.includes('/') &&
    bareJid(jid) !== me &&
    (contact?.kind ?? 'chat') === 'chat' &&
    !contact?.mucNick &&
    !isCabinJid(jid)
  );
}

function rosterRemoveIq(jid: BareJid, id: string): XmlElement {
  return rosterSet(xml('item', { jid, subscription: 'remove' }), id);
}

function isRosterGoneError(error: unknown): boolean {
  return error instanceof StanzaRefusal && error.condition === 'item-not-found';
}

/** Online step: the contact list becomes what the server holds. */
export async function loadRoster({ client, guard }: OnlineSession): Promise<void> {
  const request = xml(
    'iq',
    { type: 'get', id: newStanzaId('r') },
    xml('query', { xmlns: ROSTER_NS }),
  );
  try {
    const answer = await client.iqCaller.request(request);
    if (!guard.current()) return;
    const query = answer.getChild('query', ROSTER_NS);
    const contacts = rosterItems(query).map((item) => ({
      ...rosterItemToContact(item),
      subscription: readSubscription(item) ?? ('none' as const),
    }));
    const jids = contacts.map(({ jid }) => jid);
    useSession.getState().setContacts(contacts);
    if (query) useSession.getState().pruneRoster(jids);
    dropAnsweredRequests(contacts);
    appLog.info('roster', 'loaded', { count: jids.length, jids });
  } catch (error) {
    appLog.error('roster', 'fetch failed', error);
  }
}

/** Answers the server's notice that the roster has changed. Nobody else may change it. */
export function answerRosterPush(iq: XmlElement): IqAnswer {
  const { from } = iq.attrs;
  if (from && bareJid(from) !== currentAccount().jid) return undefined;
  const { contacts, setContacts, removeContacts } = useSession.getState();
  const changed: Contact[] = [];
  const removed: string[] = [];
  for (const item of rosterItems(iq.getChild('query', ROSTER_NS))) {
    const contact = rosterItemToContact(item);
    if (item.attrs.subscription === 'remove') {
      const known = findContact(contacts, contact.jid);
      // Another device of the user has done it. Who is in a circle comes and goes with that.
      if (known && !known.circles) void runSteps(sessionPlan.personRemoved, contact.jid);
      // Who only asked, and took it back, was never on the roster. What they wrote stays.
      if (!known || known.subscription) removed.push(contact.jid);
      appLog.info('roster', 'push remove', { jid: contact.jid });
    } else {
      changed.push({ ...findContact(contacts, contact.jid), ...contact });
      const { jid, circles, subscription } = contact;
      appLog.info('roster', 'push upsert', { jid, circles, subscription });
    }
  }
  if (changed.length > 0) setContacts(changed);
  if (removed.length > 0) removeContacts(removed);
  dropAnsweredRequests(changed);
  if (changed.length > 0) void runSteps(sessionPlan.peopleChanged);
  return true;
}

/** Route: presences that ask for, grant or take back the right to see someone's presence. */
export function takeSubscriptionPresence({ attrs: { type, from } }: XmlElement): boolean {
  if (type !== 'subscribe' && type !== 'subscribed' && type !== 'unsubscribed') return false;
  const jid = bareJid(from ?? '');
  if (!jid) return true;
  if (type === 'subscribed') appLog.info('roster', 'subscription approved by peer', { jid });
  else if (type === 'unsubscribed') appLog.info('roster', 'peer removed our subscription', { jid });
  else onSubscribe(jid);
  return true;
}

/** Route: who is there, device by device. */
export function takeAvailability({ attrs: { type, from } }: XmlElement): boolean {
  if (!from?.includes('/')) return false;
  const isOnline = !type || type === 'available';
  if (!isOnline && type !== 'unavailable' && type !== 'error' && type !== 'unsubscribe')
    return false;
  useSession.getState().setResourceOnline(from, isOnline);
  appLog.debug('roster', isOnline ? 'presence online' : 'presence offline', { from, type });
  return true;
}

/**
 * People on the roster are known and approved without asking. A chat alone proves nothing: any
 * stranger who writes has one.
 */
function onSubscribe(jid: BareJid): void {
  const { contacts, addSubRequest, removeSubRequest } = useSession.getState();
  const contact = findContact(contacts, jid);
  if (!contact?.subscription || isRoom(contact)) {
    addSubRequest(jid);
    appLog.warn('roster', 'subscription request pending', { jid });
    return;
  }
  const answers = isOwnPerson(contact) ? ['subscribed'] : ['subscribed', 'subscribe'];
  for (const type of answers) {
    const sent = getXmpp()?.send(xml('presence', { to: jid, type }));
    sent?.catch((error) => appLog.warn('roster', 'subscription answer not sent', error));
  }
  removeSubRequest(jid);
  appLog.info('roster', 'auto-approved known contact (circle)', { jid, circles: contact.circles });
}

/** Who may see this account's presence has nothing to ask: another own device has said yes. */
function dropAnsweredRequests(contacts: readonly Contact[]): void {
  for (const { jid, subscription } of contacts) {
    const isApproved = subscription === 'from' || subscription === 'both';
    if (isApproved) useSession.getState().removeSubRequest(jid);
  }
}

function canStandOnRoster(jid: string): boolean {
  const contact = findContact(useSession.getState().contacts, jid);
  return shouldRosterRemove(currentAccount().jid, jid, contact);
}

function rosterSet(item: XmlElement, id: string): XmlElement {
  return xml('iq', { type: 'set', id }, xml('query', { xmlns: ROSTER_NS }, item));
}

function rosterItems(query: XmlElement | undefined): XmlElement[] {
  return query?.getChildren('item').filter((item) => item.attrs.jid) ?? [];
}

/** Fields that the item doesn't have are absent, so that merging keeps what was there. */
function rosterItemToContact(item: XmlElement): Contact {
  const { name } = item.attrs;
  const jid = bareJid(item.attrs.jid ?? '');
  const isAsked = item.attrs.ask === 'subscribe';
  const contact: Contact = { jid, name: name || jidLocal(jid) || jid, isAsked };
  const circles = item.getChildren('group').map((group) => group.getText().trim());
  if (circles.some(Boolean)) contact.circles = circles.filter(Boolean);
  const subscription = readSubscription(item);
  if (subscription) contact.subscription = subscription;
  return contact;
}

function readSubscription({ attrs }: XmlElement): RosterSubscription | undefined {
  return (['none', 'to', 'from', 'both'] as const).find((known) => known === attrs.subscription);
}
