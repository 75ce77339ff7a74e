import { NS, newStanzaId, type XmlElement, xml } from '../chats/stanza';
import type { PeerBundle, PublicBundle } from '../common/crypto-requests';
import { submittedForm } from '../session/data-form';

const PUBSUB_EVENT_NS = `${NS.PUBSUB}#event`;
const LIST_NODE = `${NS.OMEMO}.devicelist`;
/** Nobody has more, and each device costs a session and an entry in the settings. */
const MAX_DEVICES = 100;

/** What the account publishes, and where. */
export interface KeyPublication {
  idPrefix: string;
  node: string;
  content: XmlElement;
}

export function deviceListQuery(jid: string): XmlElement {
  return query('omdl', jid, LIST_NODE);
}

export function deviceListPublication(deviceIds: readonly number[]): KeyPublication {
  const devices = deviceIds.map((id) => xml('device', { id }));
  const content = xml('list', { xmlns: NS.OMEMO }, devices);
  return { idPrefix: 'omdl', node: LIST_NODE, content };
}

export function bundleQuery(jid: string, deviceId: number): XmlElement {
  return query('omb', jid, bundleNode(deviceId));
}

export function bundlePublication(bundle: PublicBundle): KeyPublication {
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
  const content = xml('bundle', { xmlns: NS.OMEMO }, keys);
  return { idPrefix: 'omb', node: bundleNode(bundle.deviceId), content };
}

/**
 * Publishes, and with `isOpen` only if everybody may read it. Without, a node keeps the access that
 * it has, and a new one is for contacts only.
 */
export function publishRequest(
  { idPrefix, node, content }: KeyPublication,
  { isOpen }: { isOpen: boolean },
): XmlElement {
  return xml(
    'iq',
    { type: 'set', id: newStanzaId(idPrefix) },
    xml(
      'pubsub',
      { xmlns: NS.PUBSUB },
      xml('publish', { node }, xml('item', null, content)),
      isOpen && xml('publish-options', null, openAccess(`${NS.PUBSUB}#publish-options`)),
    ),
  );
}

/** Lets everybody read what is published already. */
export function openNodeRequest(node = LIST_NODE): XmlElement {
  const configure = xml('configure', { node }, openAccess(`${NS.PUBSUB}#node_config`));
  const id = newStanzaId('omac');
  return xml('iq', { type: 'set', id }, xml('pubsub', { xmlns: NS.PUBSUB_OWNER }, configure));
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
      keyId: keyIdOf(signedPreKey?.attrs.signedPreKeyId),
      publicKey: keyText(signedPreKey),
      signature,
    },
    preKey: preKey && { keyId: keyIdOf(preKey.attrs.preKeyId), publicKey: keyText(preKey) },
  };
}

/** Base64 as other clients write it, perhaps over several lines. */
export function keyText(element: XmlElement | undefined): string {
  return element?.getText().replace(/\s/g, '') ?? '';
}

/** Some clients count from 0. */
function keyIdOf(text = '1'): number {
  return Number(text) || 0;
}

function bundleNode(deviceId: number): string {
  return `${NS.OMEMO}.bundles:${deviceId}`;
}

function query(idPrefix: string, to: string, node: string): XmlElement {
  const items = xml('items', { node });
  const id = newStanzaId(idPrefix);
  return xml('iq', { type: 'get', to, id }, xml('pubsub', { xmlns: NS.PUBSUB }, items));
}

function openAccess(formType: string): XmlElement {
  return submittedForm(formType, { 'pubsub#access_model': 'open' });
}

/** Not every server keeps the namespaces, so the names decide. */
function published(parent: XmlElement | undefined, name: string): XmlElement | undefined {
  return parent?.getChild('items')?.getChild('item')?.getChild(name);
}

function deviceIdsIn(list: XmlElement | undefined): number[] {
  const ids = list?.getChildren('device').map((device) => Number(device.attrs.id)) ?? [];
  const real = ids.filter((id) => Number.isSafeInteger(id) && id > 0);
  return [...new Set(real)].slice(0, MAX_DEVICES);
}
