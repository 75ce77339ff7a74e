import type { Client } from '@xmpp/client-core';
import { firstChildElement, type XmlElement, xml } from '../../chats/stanza';
import { base64ToBytes, utf8ToBase64 } from '../../common/bytes';
import { chooseMechanism } from './mechanism';
import { type SaslCredentials, SaslError, type SaslMechanism } from './types';

export const SASL_NS = 'urn:ietf:params:xml:ns:xmpp-sasl';

/** Logs in on an open stream. `offer` is the server's list of mechanisms. */
export async function authenticate(
  entity: Client,
  offer: XmlElement,
  credentials: SaslCredentials,
  service: string,
): Promise<void> {
  const offered = offer.getChildElements().map((mechanism) => mechanism.getText());
  const mechanism = chooseMechanism(offered, credentials, service);
  const firstMessage = await mechanism.response(credentials);

  await new Promise<void>((resolve, reject) => {
    async function onElement(element: XmlElement) {
      if (element.getNS() !== SASL_NS) return;
      try {
        const answer = await react(mechanism, element, credentials);
        if (answer !== null) await entity.send(saslElement('response', mechanism, answer));
        else end(resolve);
      } catch (error) {
        end(() => reject(error));
      }
    }
    function end(settle: () => void) {
      entity.off('nonza', onElement);
      settle();
    }
    entity.on('nonza', onElement);
    entity
      .send(saslElement('auth', mechanism, firstMessage))
      .catch((error) => end(() => reject(error)));
  });
}

/** The answer to a challenge, or null when the server has accepted. */
async function react(
  mechanism: SaslMechanism,
  element: XmlElement,
  credentials: SaslCredentials,
): Promise<string | null> {
  const text = element.getText();
  switch (element.getName()) {
    case 'challenge':
      mechanism.challenge(decode(text));
      return mechanism.response(credentials);
    case 'success':
      mechanism.finish(text ? decode(text) : null);
      return null;
    default: {
      const condition = firstChildElement(element)?.getName() ?? 'unknown';
      throw new SaslError(condition, element.getChildText('text') || condition);
    }
  }
}

function saslElement(name: 'auth' | 'response', mechanism: SaslMechanism, text: string) {
  return xml(name, { xmlns: SASL_NS, mechanism: mechanism.name }, utf8ToBase64(text));
}

function decode(text: string): string {
  return new TextDecoder().decode(base64ToBytes(text));
}
