import { NS, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { appLog } from '../platform/log';
import type { IqAnswer } from './client';
import { sessionGuard } from './guard';
import type { IqRequestRoute, StanzaRoute } from './plan';
import { isTaken } from './router';
import { getLocalJid } from './runtime';

const STANZAS_NS = 'urn:ietf:params:xml:ns:xmpp-stanzas';

interface Carbon {
  message: XmlElement;
  direction: 'received' | 'sent';
}

export interface SealedControlParts {
  controlNs: string;
  /** null for a carbon that is not valid. */
  unwrapCarbon(message: XmlElement, ownJid: string): Carbon | null;
  /** The message as its sender sealed it, or null for the own echo of a room. Rejects in doubt. */
  openControl(message: XmlElement): Promise<XmlElement | null>;
  /** Offered the opened message. */
  routes: readonly StanzaRoute[];
}

/**
 * Takes messages whose real content is sealed, opens them and offers what was in them. Carbons that
 * are not valid end here too, so no route behind this one sees a forged copy.
 */
export function createSealedControlRoute(parts: SealedControlParts): StanzaRoute {
  async function open(message: XmlElement): Promise<void> {
    const guard = sessionGuard();
    try {
      const opened = await parts.openControl(message);
      if (opened && guard.current()) isTaken(parts.routes, opened);
    } catch (error) {
      appLog.warn('omemo', 'unauthenticated custom control rejected', error);
    }
  }

  return (stanza) => {
    const isCarbon = stanza.getChild('received', NS.CARBONS) ?? stanza.getChild('sent', NS.CARBONS);
    const carbon = isCarbon ? parts.unwrapCarbon(stanza, ownJid()) : null;
    if (isCarbon && !carbon) return true;
    const message = carbon?.message ?? stanza;
    const control = message.getChild('control', parts.controlNs);
    if (!control) return false;
    // Of what the own other devices send, only reactions are to be seen here as well.
    if (carbon?.direction !== 'sent' || control.attrs.kind === 'reactions') void open(message);
    return true;
  };
}

export interface SealedCallParts {
  callNs: string;
  /** The call signal as its sender sealed it. Rejects in doubt. */
  openCallSignal(iq: XmlElement): Promise<XmlElement>;
  /** Offered the opened signal. */
  routes: readonly StanzaRoute[];
  /** The answer that the one who took it has prepared. */
  callSignalReply(opened: XmlElement): IqAnswer | Promise<IqAnswer>;
}

/** Answers requests that carry sealed call signals. */
export function createSealedCallRequest(parts: SealedCallParts): IqRequestRoute {
  return {
    type: 'set',
    xmlns: parts.callNs,
    name: 'call',
    async answer(iq) {
      let opened: XmlElement;
      try {
        opened = await parts.openCallSignal(iq);
      } catch (error) {
        appLog.warn('call', 'encrypted call signaling rejected', error);
        return refusal('not-authorized');
      }
      return isTaken(parts.routes, opened)
        ? parts.callSignalReply(opened)
        : refusal('item-not-found');
    },
  };
}

/** The answer that turns a request down for good. */
export function refusal(condition: string): XmlElement {
  return xml('error', { type: 'cancel' }, xml(condition, { xmlns: STANZAS_NS }));
}

function ownJid(): string {
  return getLocalJid() ?? useSession.getState().jid ?? '';
}
