import type { PeerBundle, PublicBundle } from '../common/crypto-requests';
import { NS, newStanzaId, type XmlElement, xml } from '../session/stanza';

const PUBSUB_EVENT_NS = `${NS.PUBSUB}#event`;
const LIST_NODE = `${NS.OMEMO}.devicelist`;

export function deviceListQuery(jid: string): XmlElement {
  return query('omdl', jid, LIST_NODE);
}

export function deviceListPublication(deviceIds: readonly number[]): XmlElement {
  const devices = deviceIds.map((id) => xml('device', { id }));
  return publication('omdl', LIST_NODE, xml('list', { xmlns: NS.OMEMO }, devices));
}

export function bundleQuery(jid: string, deviceId: number): XmlElement {
  return query('omb', jid, bundleNode(deviceId));
}

export function bundlePublication(bundle: PublicBundle): XmlElement {
  const { signedPreKeyId, signedPreKeyPubB64, signedPreKeySigB64, identityKeyB64 } = bundle;
  const preKeys = bundle.preKeys.map(({ id, pubB64 }) =>
    xml('preKeyPublic', { preKeyId: id }, pubB64),
  );
  const keys = [
    xml('signedPreKeyPublic', { signedPreKeyId }, signedPreKeyPubB64),
    xml('signedPreKeySignature', null, signedPreKeySigB64),
    xml('identityKey', null, identityKeyB64),
    xml('prekeys', null, preKeys),
  ];
  return publication('omb', bundleNode(bundle.deviceId), xml('bundle', { xmlns: NS.OMEMO }, keys));
}

/** The devices in the answer to a query; none where the account has never published any. */
export function readDeviceList(answer: XmlElement): number[] {
  return deviceIdsIn(published(answer.getChild('pubsub'), 'list'));
}

/** A device list that the server tells of by itself: undefined for other messages, null for none. */
export function readDeviceListEvent(message: XmlElement): number[] | null | undefined {
  const event = message.getChild('event', PUBSUB_EVENT_NS);
  if (event?.getChild('items')?.attrs.node !== LIST_NODE) return undefined;
  const list = published(event, 'list');
  return list ? deviceIdsIn(list) : null;
}

/** The published keys of a device: undefined where there are none, null when some are missing. */
export function readBundle(answer: XmlElement): PeerBundle | null | undefined {
  const bundle = published(answer.getChild('pubsub'), 'bundle');
  if (!bundle) return undefined;
  const identityKey = keyText(bundle.getChild('identityKey'));
  const signedPreKey = bundle.getChild('signedPreKeyPublic');
  const signature = keyText(bundle.getChild('signedPreKeySignature'));
  if (!identityKey || !keyText(signedPreKey) || !signature) return null;
  const preKeys = bundle.getChild('prekeys')?.getChildren('preKeyPublic') ?? [];
  // Two people who write at the same time should not take the same one.
  const preKey = preKeys[Math.floor(Math.random() * preKeys.length)];
  return {
    identityKey,
    signedPreKey: {
      keyId: Number(signedPreKey?.attrs.signedPreKeyId) || 1,
      publicKey: keyText(signedPreKey),
      signature,
    },
    preKey: preKey && { keyId: Number(preKey.attrs.preKeyId) || 1, publicKey: keyText(preKey) },
  };
}

/** Base64 as other clients write it, perhaps over several lines. */
export function keyText(element: XmlElement | undefined): string {
  return element?.getText().replace(/\s/g, '') ?? '';
}

function bundleNode(deviceId: number): string {
  return `${NS.OMEMO}.bundles:${deviceId}`;
}

function query(idPrefix: string, to: string, node: string): XmlElement {
  const items = xml('items', { node });
  const id = newStanzaId(idPrefix);
  return xml('iq', { type: 'get', to, id }, xml('pubsub', { xmlns: NS.PUBSUB }, items));
}

function publication(idPrefix: string, node: string, content: XmlElement): XmlElement {
  const publish = xml('publish', { node }, xml('item', null, content));
  const id = newStanzaId(idPrefix);
  return xml('iq', { type: 'set', id }, xml('pubsub', { xmlns: NS.PUBSUB }, publish));
}

/** Not every server keeps the namespaces, so the names decide. */
function published(parent: XmlElement | undefined, name: string): XmlElement | undefined {
  return parent?.getChild('items')?.getChild('item')?.getChild(name);
}

function deviceIdsIn(list: XmlElement | undefined): number[] {
  const ids = list?.getChildren('device').map((device) => Number(device.attrs.id)) ?? [];
  return [...new Set(ids.filter((id) => Number.isSafeInteger(id) && id > 0))];
}
