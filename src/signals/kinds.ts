import { NS, type XmlElement } from '../chats/stanza';
import { ownValue } from '../common/record';
import type { XmlTree } from './xml-tree';

/** Of the element that says beside an encrypted message what is sealed in it. */
export const CONTROL_NS = 'urn:orvanta:control:encrypted:1';
/** Of the film in a cabin, which is sealed in a form of its own. */
export const CABIN_WATCH_NS = 'urn:orvanta:cabin-watch:0';
/** Of the word that a device isn't its owner's any more. */
export const DEVICES_NS = 'urn:orvanta:devices:0';
export const CALL_SIGNAL_NS = 'urn:orvanta:call:encrypted:1';

const MAX_CALL_ID_LENGTH = 256;

/**
 * Whatever travels sealed beside the texts: the child elements of each kind, by namespace. Who takes
 * a kind stands in the plan of the application.
 */
const SEALED_CONTROLS = {
  music: { 'urn:orvanta:music:0': ['music'] },
  moderation: { 'urn:orvanta:cabin-mod:0': ['mute-request'] },
  reactions: { 'urn:xmpp:reactions:0': ['reactions'] },
  cabins: { 'urn:orvanta:cabins:0': ['cabin'] },
  link: { 'urn:orvanta:link:0': ['link'] },
  devices: { [DEVICES_NS]: ['lost'] },
  geo: {
    'urn:orvanta:geo:0': ['geo-ask', 'geo-ok', 'geo-pos', 'geo-off', 'geo-meet', 'geo-status'],
  },
  call: {
    [NS.JINGLE_MESSAGE]: [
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

/** What a sealed control may carry: one child, according to its kind. */
export function isChildOfKind({ name, attrs }: XmlTree, kind: unknown): boolean {
  const children: Record<string, string[]> | undefined = isControlKind(kind)
    ? SEALED_CONTROLS[kind]
    : undefined;
  const names = ownValue(children, attrs.xmlns ?? '');
  if (!names?.includes(name)) return false;
  const idLength = attrs.id?.length ?? 0;
  return kind !== 'call' || (idLength >= 1 && idLength <= MAX_CALL_ID_LENGTH);
}

export function isControlKind(kind: unknown): kind is ControlKind {
  return typeof kind === 'string' && Object.hasOwn(SEALED_CONTROLS, kind);
}

/** The archive keeps these, and they are opened like a text: however late, and as often as they come. */
export function changesMessages(kind: ControlKind): boolean {
  return kind === 'reactions';
}

/** Whoever sends these gets into this device, so only those are heard whom the user trusts. */
export function opensDevice(kind: ControlKind): boolean {
  return kind === 'link';
}

/** Whether the element should have come sealed. */
export function isBareControl({ name, attrs }: XmlElement): boolean {
  return Object.values(SEALED_CONTROLS).some((children: Record<string, string[]>) =>
    ownValue(children, attrs.xmlns ?? '')?.includes(name),
  );
}
