import { NS, newStanzaId, type XmlElement, xml } from '../chats/stanza';
import { omemoManager } from '../omemo/manager';
import { getXmpp, requireXmpp } from '../session/runtime';
import { createCallSignals } from './call-signals';
import { type ControlType, createSealedControls } from './controls';
import { CALL_SIGNAL_NS, type ControlKind } from './kinds';

export const sealedControls = createSealedControls(omemoManager);
export const callSignals = createCallSignals(omemoManager, { supports: supportsSealedCalls });

interface SendOptions {
  /** For the server to see. */
  beside?: readonly XmlElement[];
  /** Asked once it is sealed, which may take a while: whether it is still meant to leave. */
  isWanted?: () => boolean;
}

/**
 * Seals an element and sends it to a person, to a room, or to somebody in it. Resolves once it has
 * left.
 */
export async function sendControl(
  kind: ControlKind,
  to: string,
  type: ControlType,
  child: XmlElement,
  { beside = [], isWanted = () => true }: SendOptions = {},
): Promise<void> {
  const client = requireXmpp();
  const sealed = await sealedControls.sealControl(kind, to, type, child);
  if (!isWanted()) return;
  await client.send(xml('message', { type, to, id: newStanzaId('m') }, ...sealed, ...beside));
}

/**
 * Sends a call signal sealed, and gives the answer as its sender sealed it. Sealing takes a while: what
 * `life` has ended meanwhile doesn't leave any more.
 */
export async function sendSealedCallIq(iq: XmlElement, life?: AbortSignal): Promise<XmlElement> {
  const client = requireXmpp();
  return callSignals.ask(iq, async (sealed) => {
    life?.throwIfAborted();
    return client.iqCaller.request(sealed);
  });
}

export const deferCallSignalReply = callSignals.deferReply;

/** Asks the very address that the call goes to: for a bare JID the server would answer itself. */
async function supportsSealedCalls(to: string): Promise<boolean> {
  const query = xml('query', { xmlns: NS.DISCO_INFO });
  const answer = await getXmpp()?.iqCaller.request(
    xml('iq', { type: 'get', to, id: newStanzaId('scap') }, query),
  );
  const features = answer?.getChild('query', NS.DISCO_INFO)?.getChildren('feature') ?? [];
  return features.some((feature) => feature.attrs.var === CALL_SIGNAL_NS);
}
