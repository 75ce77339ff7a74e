import { NS, newStanzaId, type XmlElement, xml } from '../chats/stanza';
import { bareJid } from '../common/jid';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { sessionGuard } from '../session/guard';
import { getLocalJid, requireXmpp } from '../session/runtime';
import { CALL_SIGNAL_NS } from '../signals/kinds';
import { sealedControls } from '../signals/sealing';
import type { CallMedia } from './types';

const LIFECYCLE = [
  'propose',
  'ringing',
  'proceed',
  'accept',
  'reject',
  'retract',
  'finish',
  'busy',
];

/** "request" asks a caller for his invitation once more. */
export type CallSignal = (typeof LIFECYCLE)[number] | 'request';

/** What a message says about a call, or undefined when it says nothing. */
export function readCallElement(message: XmlElement): XmlElement | undefined {
  return message
    .getChildElements()
    .find(
      (child) =>
        (child.getNS() === NS.JINGLE_MESSAGE && LIFECYCLE.includes(child.getName())) ||
        child.is('request', CALL_SIGNAL_NS),
    );
}

export async function sendPropose(
  to: string,
  id: string,
  media: readonly CallMedia[],
  hints: readonly XmlElement[] = [],
): Promise<void> {
  const descriptions = media.map((kind) =>
    xml('description', { xmlns: NS.JINGLE_RTP, media: kind }),
  );
  await seal(to, xml('propose', { xmlns: NS.JINGLE_MESSAGE, id }, descriptions), hints);
}

/** Resolves once it has left. */
export async function sendCallSignal(
  to: string,
  signal: CallSignal,
  id: string,
  attributes: Record<string, string> = {},
): Promise<void> {
  const xmlns = signal === 'request' ? CALL_SIGNAL_NS : NS.JINGLE_MESSAGE;
  await seal(to, xml(signal, { xmlns, id, ...attributes }));
}

/** For what nobody waits for; it resolves in any case. */
export async function sendCallNotice(to: string, signal: CallSignal, id: string): Promise<void> {
  await sendCallSignal(to, signal, id).catch((error) => {
    appLog.warn('call', 'notice not sent', { signal, error });
  });
}

/** So that they stop ringing. */
export function tellMyDevices(signal: 'accept' | 'reject', id: string): Promise<void> {
  return sendCallNotice(bareJid(getLocalJid() ?? ''), signal, id);
}

async function seal(to: string, element: XmlElement, hints: readonly XmlElement[] = []) {
  const client = requireXmpp();
  const guard = sessionGuard();
  const sealed = await sealedControls.sealControl('call', to, 'chat', element);
  if (!guard.current()) throw new Failure('session_changed');
  const attributes = { type: 'chat', to, id: newStanzaId('m') };
  await client.send(xml('message', attributes, xml('body'), ...sealed, ...hints));
}
