import { firstChildElement, type XmlElement } from '../chats/stanza';
import { appLog } from '../platform/log';
import { type StanzaRoute, sessionPlan } from './plan';

const LOGGED_CHILDREN = 20;

/**
 * Offers an incoming stanza to the features, in the order of the session plan. Requests are not
 * offered to anyone: the handlers registered on the client answer them, each exactly once.
 */
export function routeStanza(stanza: XmlElement): void {
  appLog.trace('xmpp', '← stanza', summary(stanza));
  if (stanza.is('presence')) isTaken(sessionPlan.presence, stanza);
  else if (stanza.is('message')) isTaken(sessionPlan.message, stanza);
  else logIq(stanza);
}

/**
 * The first route that takes the stanza ends the matter. One that breaks ends it too: the routes
 * behind it may rely on its having kept back what is not for them.
 */
export function isTaken(routes: readonly StanzaRoute[], stanza: XmlElement): boolean {
  return routes.some((take) => {
    try {
      return take(stanza);
    } catch (error) {
      appLog.error('msg', 'stanza handler crashed', error);
      return true;
    }
  });
}

function logIq(iq: XmlElement): void {
  const { type, from, id } = iq.attrs;
  appLog.debug('xmpp', 'iq', { type, from, id, child: firstChildElement(iq)?.getName() });
}

function summary(stanza: XmlElement) {
  const children = stanza.getChildElements().slice(0, LOGGED_CHILDREN);
  const names = children.map((child) => child.name);
  return { element: stanza.name, attrs: stanza.attrs, children: names };
}
