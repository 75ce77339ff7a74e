import { serverNow } from '../chats/server-clock';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { base64ToBytes, utf8ToBase64 } from '../common/bytes';
import { type BareJid, bareJid } from '../common/jid';
import { isRecord, ownValue } from '../common/record';
import { parseJson } from '../platform/stored-text';
import { sendControl } from '../signals/sealing';
import {
  type DeskId,
  getLinkDeskId,
  isLinkKind,
  type LinkKind,
  normalizeDeskId,
  ownLinkKind,
} from './desk-id';

/** How far the clocks may be apart, and how long a signal may have been under way. */
const MAX_AGE_MS = 60_000;
const MAX_BODY_LENGTH = 36_000;
const MAX_BASE64_LENGTH = 48_000;
const MAX_DETAILS_LENGTH = 400;
/** Nothing of it is for later, or for devices that are not meant. */
const BESIDE = ['no-store', 'no-copy'].map((hint) => xml(hint, { xmlns: NS.HINTS }));

/** By this, whoever can't open it knows that somebody wanted to come. */
const RINGS = xml('request', { xmlns: NS.RECEIPTS });

/** What devices say to each other, and whether it says more than its name. */
const ACTIONS = {
  hello: false,
  accept: false,
  deny: false,
  bye: false,
  challenge: true,
  proof: true,
  offer: true,
  answer: true,
  ice: true,
  card: true,
  find: true,
};

export type LinkAction = keyof typeof ACTIONS;

/** A text, or some fields. */
export type LinkBody = string | Readonly<Record<string, unknown>>;

export interface LinkSignal {
  readonly action: LinkAction;
  readonly sid: string;
  /** The number and the kind of the device that it comes from. */
  readonly id: DeskId;
  readonly kind: LinkKind;
  /** When it was sent, in the server's time. */
  readonly ts: number;
  readonly body: string;
  /** The device's address. */
  readonly from: string;
  readonly person: BareJid;
  /** By which the user trusts the device, or doesn't. */
  readonly deviceId: number;
}

/**
 * Tells one device something, or all of a person's. Resolves once it has left. `along` is for other
 * features.
 */
export async function sendLinkSignal(
  to: string,
  action: LinkAction,
  sid: string,
  body?: LinkBody,
  along: readonly XmlElement[] = [],
): Promise<void> {
  const id = getLinkDeskId();
  // Nobody could answer a device without a number.
  if (!id) return;
  const text = typeof body === 'object' ? JSON.stringify(body) : body;
  const attrs = { xmlns: NS.LINK, action, sid, id, kind: ownLinkKind(), ts: serverNow() };
  const content = text ? xml('body', null, utf8ToBase64(text)) : null;
  const element = xml('link', attrs, content, ...along);
  const beside = action === 'hello' ? [...BESIDE, RINGS] : BESIDE;
  await sendControl('link', to, 'chat', element, { beside });
}

/** null for whatever no device of ours can have said. */
export function parseLinkSignal(message: XmlElement, deviceId: number): LinkSignal | null {
  const element = message.getChild('link', NS.LINK);
  const { from = '' } = message.attrs;
  const { action = '', sid = '', kind = '' } = element?.attrs ?? {};
  const id = normalizeDeskId(element?.attrs.id ?? '');
  const ts = Number(element?.attrs.ts ?? Number.NaN);
  const body = readBody(element?.getChildText('body') ?? '');
  const needsBody = ownValue(ACTIONS, action);
  const isGood =
    id !== null &&
    body !== null &&
    needsBody !== undefined &&
    (body !== '' || !needsBody) &&
    /^[a-z\d]{6,40}$/i.test(sid) &&
    Math.abs(serverNow() - ts) <= MAX_AGE_MS;
  if (!isGood || !isLinkKind(kind)) return null;
  const sender = { from, person: bareJid(from), deviceId };
  return { action: action as LinkAction, sid, id, kind, ts, body, ...sender };
}

/** What a signal says in fields; anybody can have written anything there. */
export function readDetails({ body }: LinkSignal): Record<string, unknown> {
  const details = body.length <= MAX_DETAILS_LENGTH ? parseJson(body) : undefined;
  return isRecord(details) ? details : {};
}

function readBody(base64: string): string | null {
  if (base64.length > MAX_BASE64_LENGTH) return null;
  try {
    const text = new TextDecoder().decode(base64ToBytes(base64.trim()));
    return text.length <= MAX_BODY_LENGTH ? text : null;
  } catch {
    return null;
  }
}
