import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { appLog } from '../../platform/log';
import { sendSealedCallIq } from '../../signals/sealing';

interface JingleAttributes {
  action: string;
  sid: string;
  initiator?: string;
  responder?: string;
}

/**
 * One Jingle action, sealed for a device or, through a room, for its occupant. Resolves with the
 * other side's acknowledgement. Nothing leaves after the end of `life`.
 */
export async function sendJingle(
  to: string,
  attributes: JingleAttributes,
  children: readonly XmlElement[],
  life?: AbortSignal,
): Promise<void> {
  const jingle = xml('jingle', { xmlns: NS.JINGLE, ...attributes }, ...children);
  await sendSealedCallIq(xml('iq', { type: 'set', to, id: newStanzaId('j') }, jingle), life);
}

/** Resolves in any case: nobody waits for it. */
export function sendTerminate(to: string, sid: string, reason: string): Promise<void> {
  const why = xml('reason', null, xml(reason));
  return sendJingle(to, { action: 'session-terminate', sid }, [why]).catch((error) => {
    appLog.warn('call', 'end of session not acknowledged', error);
  });
}
