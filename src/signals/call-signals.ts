import { perAccount } from '../chats/account';
import { serverNow } from '../chats/server-clock';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { type BareJid, bareJid, jidDomain } from '../common/jid';
import type { MessageEncryption } from '../omemo/message-encryption';
import { resolveDeviceTrust } from '../omemo/trust';
import { Failure } from '../platform/failure';
import type { IqAnswer } from '../session/client';
import { getLocalJid } from '../session/runtime';
import { createEnvelopes, type Envelope, hasBoundedPayload, isJid } from './envelopes';
import { CALL_SIGNAL_NS } from './kinds';
import { findRoom, ownRoomRoute, personBehind } from './people';
import { buildElement, writeTree, type XmlTree } from './xml-tree';

const SUPPORT_LIMIT_MS = 10_000;
/** Whoever asks later than this doesn't wait for the answer to an earlier question. */
const SHARED_QUESTION_MS = 2_000;
const MAX_ID_LENGTH = 256;

/** The keys stand in the order in which all clients write them. */
interface CallEnvelope extends Envelope {
  type: 'set' | 'result';
  id: string;
  recipient: string;
  routeTo: string;
  jingle: XmlTree;
}

interface CallSignalOptions {
  /** Asks whether the client at this address understands sealed call signals. */
  supports(jid: string): Promise<boolean>;
  now?: () => number;
}

/** Keeps call signals between the two who talk: nothing of a call is ever signalled in the clear. */
export function createCallSignals(
  encryption: MessageEncryption,
  { supports, now = serverNow }: CallSignalOptions,
) {
  const envelopes = createEnvelopes(encryption, now, {
    name: 'Encrypted call',
    tooLong: 'call_not_sealed',
    notSealed: 'call_not_sealed',
  });
  /** Whether a client understands sealed signals. Those who ask at the same time ask once. */
  const clients = perAccount(() => new Map<string, Promise<boolean>>());
  const replies = new WeakMap<XmlElement, Promise<IqAnswer>>();

  async function requireSupport(jid: string, peer: BareJid): Promise<void> {
    const key = clientKey(jid, peer);
    const answer = clients().get(key) ?? askClient(jid, key);
    if (!(await answer)) throw new Failure('call_needs_update');
  }

  function askClient(jid: string, key: string): Promise<boolean> {
    const known = clients();
    const answer = within(SUPPORT_LIMIT_MS, supports(jid)).catch(() => false);
    known.set(key, answer);
    const forget = () => {
      if (known.get(key) === answer) known.delete(key);
    };
    // The question may have been lost with a line that broke.
    const timer = setTimeout(forget, SHARED_QUESTION_MS);
    void answer.then((isFine) => {
      clearTimeout(timer);
      // It may be updated, or was only slow.
      if (!isFine) forget();
    });
    return answer;
  }

  async function seal(iq: XmlElement): Promise<XmlElement> {
    const ownJid = requireOwnJid();
    const { type, to, id } = iq.attrs;
    const jingle = iq.getChild('jingle', NS.JINGLE);
    if (!isCallType(type) || !isJid(to) || !id || id.length > MAX_ID_LENGTH || !jingle) {
      throw refused('Invalid outgoing call signal');
    }
    const peer = callablePerson(to, ownJid);
    if (!peer) throw new Failure('call_member_unknown');
    if (type === 'set') await requireSupport(to, peer);
    const envelope: CallEnvelope = {
      v: 1,
      type,
      id,
      sender: ownJid,
      recipient: peer,
      routeTo: to,
      issuedAt: now(),
      nonce: crypto.randomUUID(),
      jingle: writeTree(jingle),
    };
    const encrypted = await envelopes.seal(envelope, peer);
    return xml('iq', iq.attrs, xml('call', { xmlns: CALL_SIGNAL_NS }, encrypted));
  }

  async function sealAnswer({ attrs }: XmlElement, answer: IqAnswer): Promise<IqAnswer> {
    if (typeof answer !== 'object' || answer.is('error')) return answer;
    const iq = xml('iq', { type: 'result', to: attrs.from, id: attrs.id }, answer);
    return (await seal(iq)).getChild('call', CALL_SIGNAL_NS);
  }

  /** The IQ with the signal that was sealed in it. Fails on every mismatch. */
  async function open(iq: XmlElement): Promise<XmlElement> {
    const ownJid = requireOwnJid();
    const { type, from, id } = iq.attrs;
    const encrypted = readEncrypted(iq);
    if (!isCallType(type) || !isJid(from) || !id) throw refused('Unauthenticated call signal');
    const peer = callablePerson(from, ownJid);
    if (!peer) throw refused('Unknown encrypted call identity');
    // Whoever takes an offer opens a way for sound, though the answer couldn't be sealed.
    const deviceId = Number(encrypted.getChild('header')?.attrs.sid);
    const { allowEncrypt } = resolveDeviceTrust(peer, deviceId, { recordUnknown: false });
    if (!allowEncrypt) throw refused('Call of a refused device');
    // Read before waiting: it was sent to the name that this device had in the room until now.
    const room = findRoom(from);
    const route = ownRoomRoute(room);
    const isOfRoad = (envelope: Envelope): envelope is CallEnvelope => {
      const told = envelope as Partial<CallEnvelope> & Envelope;
      return (
        told.type === type &&
        isJid(told.recipient) &&
        bareJid(told.recipient) === bareJid(ownJid) &&
        // A room gives each request an id of its own on the way. Elsewhere a signal led to another
        // device, or put into another's mouth, could end the talk of the two.
        (room
          ? told.routeTo === route
          : told.id === id && told.sender === from && told.routeTo === ownJid)
      );
    };
    const { jingle } = await envelopes.open({
      message: xml('message', { from: peer, to: ownJid, id, type: 'chat' }, encrypted),
      sender: peer,
      isMeant: isOfRoad,
    });
    const signal = buildElement(jingle);
    if (!signal.is('jingle', NS.JINGLE) || !signal.attrs.sid || !signal.attrs.action) {
      throw refused('Invalid encrypted Jingle');
    }
    clients().set(clientKey(from, peer), Promise.resolve(true));
    return xml('iq', iq.attrs, signal);
  }

  return {
    seal,
    open,

    /** Sends a signal sealed, and gives the answer as the one who was asked has sealed it. */
    async ask(iq: XmlElement, request: (sealed: XmlElement) => Promise<XmlElement>) {
      const { to = '' } = iq.attrs;
      const asked = callablePerson(to, requireOwnJid());
      const reply = await request(await seal(iq));
      if (reply.getChildElements().length === 0) return reply;
      if (!reply.getChild('call', CALL_SIGNAL_NS)) throw refused('Unencrypted call reply rejected');
      // In a room only this says that it answers this question, and a name there may be another's now.
      if (reply.attrs.from !== to || callablePerson(to, requireOwnJid()) !== asked) {
        throw refused('Call reply of somebody else rejected');
      }
      return open(reply);
    },

    /** For a handler that answers later, or with a signal of its own: a `jingle` leaves sealed. */
    deferReply(iq: XmlElement, answer: Promise<IqAnswer>): void {
      replies.set(
        iq,
        answer.then((content) => sealAnswer(iq, content)),
      );
    },

    reply: (iq: XmlElement): Promise<IqAnswer> => replies.get(iq) ?? Promise.resolve(true),
  };
}

/** The person behind an address, or null for somebody whom calls must not reach. */
function callablePerson(jid: string, ownJid: string): BareJid | null {
  if (findRoom(jid)) return personBehind(jid);
  return jidDomain(jid) === jidDomain(ownJid) ? bareJid(jid) : null;
}

/** A name in a room is free again when its owner has left it, and the next one has another client. */
function clientKey(address: string, peer: BareJid): string {
  return `${address} ${peer}`;
}

function requireOwnJid(): string {
  const ownJid = getLocalJid();
  if (!ownJid) throw new Failure('call_without_session');
  return ownJid;
}

function readEncrypted(iq: XmlElement): XmlElement {
  const [call, ...others] = iq.getChildElements();
  if (!iq.is('iq') || !call?.is('call', CALL_SIGNAL_NS) || others.length > 0) {
    throw refused('Unauthenticated call signal');
  }
  const [encrypted, ...more] = call.getChildElements();
  if (!encrypted?.is('encrypted', NS.OMEMO) || more.length > 0 || !hasBoundedPayload(encrypted)) {
    throw refused('Invalid encrypted call payload');
  }
  return encrypted;
}

function isCallType(type: unknown): type is 'set' | 'result' {
  return type === 'set' || type === 'result';
}

/** The words are for the log. */
function refused(why: string): Failure {
  return new Failure('call_not_sealed', '', why);
}

function within<Result>(limitMs: number, work: Promise<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('timeout')), limitMs);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
