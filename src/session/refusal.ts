import { type XmlElement, xml } from '../chats/stanza';

const STANZAS_NS = 'urn:ietf:params:xml:ns:xmpp-stanzas';

/** The answer that turns a request down for good. */
export function refusal(condition: string): XmlElement {
  return xml('error', { type: 'cancel' }, xml(condition, { xmlns: STANZAS_NS }));
}
