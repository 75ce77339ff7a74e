import createElement, { Parser } from '@xmpp/xml';

/** Namespaces that more than one feature speaks. A feature's private one stands beside its code. */
export const NS = {
  JINGLE: 'urn:xmpp:jingle:1',
  JINGLE_RTP: 'urn:xmpp:jingle:apps:rtp:1',
  JINGLE_RTP_RTCP_FB: 'urn:xmpp:jingle:apps:rtp:rtcp-fb:0',
  JINGLE_RTP_HDREXT: 'urn:xmpp:jingle:apps:rtp:rtp-hdrext:0',
  JINGLE_ICE_UDP: 'urn:xmpp:jingle:transports:ice-udp:1',
  JINGLE_DTLS: 'urn:xmpp:jingle:apps:dtls:0',
  JINGLE_GROUPING: 'urn:xmpp:jingle:apps:grouping:0',
  JINGLE_MESSAGE: 'urn:xmpp:jingle-message:0',
  EXTDISCO: 'urn:xmpp:extdisco:2',
  CARBONS: 'urn:xmpp:carbons:2',
  FORWARD: 'urn:xmpp:forward:0',
  DELAY: 'urn:xmpp:delay',
  HINTS: 'urn:xmpp:hints',
  RECEIPTS: 'urn:xmpp:receipts',
  CHATSTATES: 'http://jabber.org/protocol/chatstates',
  DISCO_INFO: 'http://jabber.org/protocol/disco#info',
  DISCO_ITEMS: 'http://jabber.org/protocol/disco#items',
  HTTP_UPLOAD: 'urn:xmpp:http:upload:0',
  OOB: 'jabber:x:oob',
  OMEMO: 'eu.siacs.conversations.axolotl',
  EME: 'urn:xmpp:eme:0',
  PUBSUB: 'http://jabber.org/protocol/pubsub',
  PUBSUB_OWNER: 'http://jabber.org/protocol/pubsub#owner',
  MAM: 'urn:xmpp:mam:2',
  RSM: 'http://jabber.org/protocol/rsm',
  DATA_FORMS: 'jabber:x:data',
  CHAT_MARKERS: 'urn:xmpp:chat-markers:0',
  REACTIONS: 'urn:xmpp:reactions:0',
  REPLY: 'urn:xmpp:reply:0',
  MUC: 'http://jabber.org/protocol/muc',
  OCCUPANT_ID: 'urn:xmpp:occupant-id:0',
  MUC_USER: 'http://jabber.org/protocol/muc#user',
  MUC_OWNER: 'http://jabber.org/protocol/muc#owner',
  MUC_ADMIN: 'http://jabber.org/protocol/muc#admin',
  DIRECT_INVITATION: 'jabber:x:conference',
  BOOKMARKS: 'storage:bookmarks',
  PRIVATE: 'jabber:iq:private',
  BOOKMARKS2: 'urn:xmpp:bookmarks:1',
  RETRACT: 'urn:xmpp:message-retract:1',
  MODERATE: 'urn:xmpp:message-moderate:1',
  FASTEN: 'urn:xmpp:fasten:0',
  FALLBACK: 'urn:xmpp:fallback:0',
  CORRECT: 'urn:xmpp:message-correct:0',
  SID: 'urn:xmpp:sid:0',
  MDS_DISPLAYED: 'urn:xmpp:mds:displayed:0',
  MDS_SERVER_ASSIST: 'urn:xmpp:mds:server-assist:0',
  PING: 'urn:xmpp:ping',
  ORVANTA_MEDIA: 'urn:orvanta:media:0',
  GEO: 'urn:orvanta:geo:0',
  MUSIC: 'urn:orvanta:music:0',
  LINK: 'urn:orvanta:link:0',
  SPACE: 'urn:orvanta:space:0',
  OWN_ROOMS: 'urn:orvanta:own-rooms:0',
} as const;

/**
 * An XML element as the XMPP packages build and parse it. A child without a namespace of its own
 * has its parent's, and an element stands in one parent only.
 */
export interface XmlElement {
  /** With its prefix, when it has one; compare with `is` or `getName`. */
  readonly name: string;
  readonly attrs: Record<string, string>;
  readonly children: (XmlElement | string)[];
  readonly parent: XmlElement | null;
  is(name: string, xmlns?: string): boolean;
  getName(): string;
  getNS(): string | undefined;
  getChild(name: string, xmlns?: string): XmlElement | undefined;
  getChildren(name: string, xmlns?: string): XmlElement[];
  getChildElements(): XmlElement[];
  /** null when there is no such child, "" when it is empty. */
  getChildText(name: string, xmlns?: string): string | null;
  getText(): string;
  append(...nodes: (XmlElement | string)[]): void;
  remove(child: XmlElement): XmlElement;
  toString(): string;
}

type XmlAttributes = Record<string, string | number | null | undefined>;
type XmlChild = XmlElement | string | number | null | undefined | false | readonly XmlChild[];

/**
 * Builds an element. Attributes and children that are null or undefined are left out, so optional
 * ones can be written in place.
 */
export function xml(
  name: string,
  attributes?: XmlAttributes | null,
  ...children: XmlChild[]
): XmlElement {
  const attrs: Record<string, string> = {};
  for (const [key, value] of Object.entries(attributes ?? {})) {
    if (value !== null && value !== undefined) attrs[key] = legalText(String(value));
  }
  return createElement(name, attrs, ...flatChildren(children));
}

/** Reads one element from its text; null when the text is not well-formed. */
export function parseXml(text: string): XmlElement | null {
  const parser = new Parser();
  let root: XmlElement | null = null;
  let complete = false;
  let broken = false;
  parser.on('start', (element) => {
    root = element;
  });
  parser.on('element', (element) => root?.append(element));
  parser.on('end', () => {
    complete = true;
  });
  parser.on('error', () => {
    broken = true;
  });
  try {
    parser.write(text);
  } catch {
    return null;
  }
  return complete && !broken ? root : null;
}

/** The elements among the children, whatever their names. */
export function firstChildElement(element: XmlElement): XmlElement | undefined {
  return element.getChildElements()[0];
}

const ID_ALPHABET = '0123456789abcdefghijklmnopqrstuvwxyz';
const ID_RANDOM_LENGTH = 20;

/** A new id: the prefix, which names the purpose, and then letters and digits only. */
export function newStanzaId(prefix: string): string {
  return prefix + randomBase36(ID_RANDOM_LENGTH);
}

/** Unpredictable characters from a to z and 0 to 9, each equally likely. */
export function randomBase36(length: number): string {
  // 252 is the largest multiple of 36 in a byte; the four values above it would favour "0" to "3".
  let text = '';
  while (text.length < length) {
    for (const byte of crypto.getRandomValues(new Uint8Array(length * 2))) {
      if (byte < 252 && text.length < length) text += ID_ALPHABET[byte % 36];
    }
  }
  return text;
}

function flatChildren(children: readonly XmlChild[]): (XmlElement | string)[] {
  const flat: (XmlElement | string)[] = [];
  for (const child of children) {
    if (Array.isArray(child)) flat.push(...flatChildren(child));
    else if (typeof child === 'string') flat.push(legalText(child));
    else if (typeof child === 'number') flat.push(String(child));
    else if (child) flat.push(child as XmlElement);
  }
  return flat;
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to find.
const ILLEGAL_IN_XML = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff\p{Cs}]/gu;

/** One pasted control character or half an emoji would make the server close the whole stream. */
function legalText(text: string): string {
  return text.replace(ILLEGAL_IN_XML, '');
}
