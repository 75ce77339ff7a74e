import { isRecord, ownValue } from '../common/record';

/**
 * Recognises a decrypted sealed control record. Nothing acts on it here: the test only keeps such a
 * record from showing up as a chat message, so it must know exactly the records that are sent.
 */

const KEYS = [
  'v',
  'kind',
  'sender',
  'senderRoute',
  'recipient',
  'to',
  'type',
  'issuedAt',
  'nonce',
  'child',
];
const JID_MAX_LENGTH = 3071;
const CALL_ID_MAX_LENGTH = 256;
const MAX_ELEMENTS = 4000;
const MAX_DEPTH = 32;
const XML_NAME = /^[A-Za-z_][A-Za-z0-9_.:-]*$/;
const JINGLE_MESSAGE_NS = 'urn:xmpp:jingle-message:0';
const CALL_SIGNAL_NS = 'urn:orvanta:call:encrypted:1';

/** Whatever travels sealed beside the texts: the child elements of each kind, by namespace. */
const SEALED_CONTROLS = {
  music: { 'urn:orvanta:music:0': ['music'] },
  moderation: { 'urn:orvanta:cabin-mod:0': ['mute-request'] },
  reactions: { 'urn:xmpp:reactions:0': ['reactions'] },
  link: { 'urn:orvanta:link:0': ['link'] },
  geo: {
    'urn:orvanta:geo:0': ['geo-ask', 'geo-ok', 'geo-pos', 'geo-off', 'geo-meet', 'geo-status'],
  },
  call: {
    [JINGLE_MESSAGE_NS]: [
      'propose',
      'proceed',
      'reject',
      'retract',
      'accept',
      'ringing',
      'finish',
      'busy',
    ],
    [CALL_SIGNAL_NS]: ['request'],
  },
} satisfies Record<string, Record<string, string[]>>;

export type ControlKind = keyof typeof SEALED_CONTROLS;

interface ElementTree {
  name: string;
  attrs: Record<string, string>;
  children: (ElementTree | string)[];
}

export function isSealedControlJson(value: unknown): boolean {
  return (
    hasExactKeys(value, KEYS) &&
    value.v === 1 &&
    isBareJid(value.sender) &&
    isJid(value.senderRoute) &&
    isBareJid(value.recipient) &&
    isJid(value.to) &&
    (value.type === 'chat' || value.type === 'groupchat') &&
    Number.isFinite(value.issuedAt) &&
    typeof value.nonce === 'string' &&
    /^[0-9a-fA-F-]{32,64}$/.test(value.nonce) &&
    isElementTree(value.child) &&
    isChildOfKind(value.child, value.kind)
  );
}

/** What a sealed control may carry: one child, according to its kind. */
export function isChildOfKind({ name, attrs }: ElementTree, kind: unknown): boolean {
  const children: Record<string, string[]> | undefined = isControlKind(kind)
    ? SEALED_CONTROLS[kind]
    : undefined;
  const names = ownValue(children, attrs.xmlns ?? '');
  if (!names?.includes(name)) return false;
  const idLength = attrs.id?.length ?? 0;
  return kind !== 'call' || (idLength >= 1 && idLength <= CALL_ID_MAX_LENGTH);
}

export function isControlKind(kind: unknown): kind is ControlKind {
  return typeof kind === 'string' && Object.hasOwn(SEALED_CONTROLS, kind);
}

function isElementTree(root: unknown): root is ElementTree {
  let elements = 0;

  function isElement(value: unknown, depth: number): boolean {
    elements += 1;
    return (
      depth <= MAX_DEPTH &&
      elements <= MAX_ELEMENTS &&
      hasExactKeys(value, ['name', 'attrs', 'children']) &&
      isXmlName(value.name) &&
      isRecord(value.attrs) &&
      Object.entries(value.attrs).every(([key, text]) => isXmlName(key) && isText(text)) &&
      Array.isArray(value.children) &&
      value.children.every((child) => isText(child) || isElement(child, depth + 1))
    );
  }

  return isElement(root, 0);
}

function hasExactKeys(value: unknown, keys: string[]): value is Record<string, unknown> {
  return (
    isRecord(value) &&
    Object.keys(value).length === keys.length &&
    keys.every((key) => Object.hasOwn(value, key))
  );
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isXmlName(value: unknown): boolean {
  return isText(value) && XML_NAME.test(value);
}

function isJid(value: unknown): value is string {
  return (
    isText(value) && value.length <= JID_MAX_LENGTH && /^[^\s/@]+@[^\s/]+(?:\/\S+)?$/.test(value)
  );
}

function isBareJid(value: unknown): boolean {
  return isJid(value) && !value.includes('/') && value === value.toLowerCase();
}
