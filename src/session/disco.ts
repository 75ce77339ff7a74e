import { NS, newStanzaId, type XmlElement, xml } from '../chats/stanza';
import { bytesToBase64 } from '../common/bytes';
import { canCall } from '../platform/can-call';
import type { XmppClient } from './client';

const CAPS_NS = 'http://jabber.org/protocol/caps';
const CAPS_NODE = 'urn:orvanta:client';
const IDENTITY = { category: 'client', type: 'pc', name: 'OrvantaKinvora' };
const CALL_FEATURES = [
  NS.JINGLE,
  'urn:orvanta:call:encrypted:1',
  NS.JINGLE_RTP,
  NS.JINGLE_ICE_UDP,
  NS.JINGLE_DTLS,
  NS.JINGLE_MESSAGE,
  'urn:xmpp:jingle:apps:rtp:audio',
  'urn:xmpp:jingle:apps:rtp:video',
];
const FEATURES = [
  ...(canCall() ? CALL_FEATURES : []),
  NS.CARBONS,
  NS.RECEIPTS,
  NS.CHATSTATES,
  NS.CHAT_MARKERS,
  NS.MAM,
  NS.OMEMO,
  NS.REACTIONS,
  `${NS.OMEMO}.devicelist+notify`,
  NS.MDS_DISPLAYED,
  `${NS.MDS_DISPLAYED}+notify`,
];

/** What this client can do (XEP-0030); `node` is the one that was asked for. */
export function clientDiscoInfo(node?: string): XmlElement {
  return xml(
    'query',
    { xmlns: NS.DISCO_INFO, node },
    xml('identity', IDENTITY),
    FEATURES.map((feature) => xml('feature', { var: feature })),
  );
}

/**
 * What somebody else can do, and what they are, as in "pubsub/pep". Fails with a `StanzaRefusal`, or
 * without an answer.
 */
export async function readFeatures(client: XmppClient, to: string): Promise<string[]> {
  const query = xml('query', { xmlns: NS.DISCO_INFO });
  const iq = xml('iq', { type: 'get', to, id: newStanzaId('disco') }, query);
  const answer = (await client.iqCaller.request(iq)).getChild('query', NS.DISCO_INFO);
  return [
    ...(answer?.getChildren('feature') ?? []).map(({ attrs }) => attrs.var ?? ''),
    ...(answer?.getChildren('identity') ?? []).map(
      ({ attrs }) => `${attrs.category}/${attrs.type}`,
    ),
  ];
}

/** The same as a hash (XEP-0115): the server asks once and then knows all clients of this kind. */
export async function capsElement(): Promise<XmlElement> {
  const ver = await capsHash(IDENTITY, FEATURES);
  return xml('c', { xmlns: CAPS_NS, hash: 'sha-1', node: CAPS_NODE, ver });
}

export async function capsHash(
  { category, type, name }: typeof IDENTITY,
  features: readonly string[],
): Promise<string> {
  const text = [`${category}/${type}//${name}`, ...features.toSorted(), ''].join('<');
  const hash = await crypto.subtle.digest('SHA-1', new TextEncoder().encode(text));
  return bytesToBase64(new Uint8Array(hash));
}
