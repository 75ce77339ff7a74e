import { NS, type XmlElement, xml } from '../chats/stanza';
import { bareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { getLocalJid } from '../session/runtime';
import { CALL_SIGNAL_NS } from '../signals/kinds';
import { sendControl } from '../signals/sealing';
import type { CallMedia } from './types';

/** "request" asks a caller for his invitation once more. */
export type CallSignal =
  | 'propose'
  | 'ringing'
  | 'proceed'
  | 'accept'
  | 'reject'
  | 'retract'
  | 'finish'
  | 'busy'
  | 'request';

export async function sendPropose(
  to: string,
  id: string,
  media: readonly CallMedia[],
  hints: readonly XmlElement[] = [],
): Promise<void> {
  const descriptions = media.map((kind) =>
    xml('description', { xmlns: NS.JINGLE_RTP, media: kind }),
  );
  await send(to, xml('propose', { xmlns: NS.JINGLE_MESSAGE, id }, descriptions), hints);
}

/** Resolves once it has left. */
export async function sendCallSignal(
  to: string,
  signal: CallSignal,
  id: string,
  attributes: Record<string, string> = {},
): Promise<void> {
  const xmlns = signal === 'request' ? CALL_SIGNAL_NS : NS.JINGLE_MESSAGE;
  await send(to, xml(signal, { xmlns, id, ...attributes }));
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

function send(to: string, element: XmlElement, hints: readonly XmlElement[] = []): Promise<void> {
  return sendControl('call', to, 'chat', element, { beside: [xml('body'), ...hints] });
}
