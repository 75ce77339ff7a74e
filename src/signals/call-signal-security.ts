import { NS, type XmlElement, xml } from '../chats/stanza';
import { bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import {
  hasBoundedPayload,
  isFresh,
  isJid,
  isNonce,
  isTooLarge,
  isTooLongToSend,
  type MessageEncryption,
  onlyEncrypted,
} from '../omemo/message-encryption';
import type { IqAnswer } from '../session/client';
import { CALL_SIGNAL_NS } from './kinds';
import { createReplayGuard } from './replay-guard';
import {
  buildSignalTree,
  CallSignalSecurityError,
  type SignalTree,
  serializeSignalTree,
} from './signal-tree';

const SUPPORT_LIMIT_MS = 10_000;
const MAX_JID_LENGTH = 1024;
const MAX_ID_LENGTH = 256;

export interface CallSignalEnvironment {
  /** The own full JID of the session. */
  localJid(): string | null;
  /** The person behind an address, or null for somebody whom calls must not reach. */
  peerIdentity(jid: string): string | null;
  /** The own address in the room that the JID belongs to, or null outside rooms. */
  localRoomRoute(jid: string): string | null;
  now(): number;
  nonce(): string;
  /** Asks whether the client at this address understands sealed call signals. */
  supports(jid: string): Promise<boolean>;
  encrypt(peer: string, text: string): ReturnType<MessageEncryption['encryptMessage']>;
  decrypt(message: XmlElement): Promise<string | null>;
}

/** What is sealed in a call IQ: the signal, bound to its sender, its road, its time and one use. */
interface CallSignalEnvelope {
  v: 1;
  type: 'set' | 'result';
  id: string;
  sender: string;
  recipient: string;
  routeTo: string;
  issuedAt: number;
  nonce: string;
  jingle: SignalTree;
}

/** Keeps call signals between the two who talk: nothing of a call is ever signalled in the clear. */
export class CallSignalSecurity {
  private account = '';
  /** Clients that are known to understand sealed signals. */
  private readonly supported = new Set<string>();
  private readonly discovery = new Map<string, Promise<boolean>>();
  private readonly seen;
  private readonly authenticated = new WeakSet<XmlElement>();
  private readonly replies = new WeakMap<XmlElement, Promise<IqAnswer>>();

  constructor(private readonly env: CallSignalEnvironment) {
    this.seen = createReplayGuard(env.now);
  }

  async seal(iq: XmlElement): Promise<XmlElement> {
    const ownJid = this.local();
    const { type, to, id } = iq.attrs;
    const jingle = iq.getChild('jingle', NS.JINGLE);
    if (!jingle) {
      // A bare acknowledgement tells nothing.
      if (type === 'result' && iq.getChildElements().length === 0) return xml('iq', iq.attrs);
      throw new CallSignalSecurityError('Invalid outgoing call signal');
    }
    if (!isCallType(type) || !isCallJid(to) || !id || id.length > MAX_ID_LENGTH) {
      throw new CallSignalSecurityError('Invalid outgoing call address');
    }
    const peer = this.env.peerIdentity(to);
    if (!peer) {
      throw new CallSignalSecurityError(undefined, 'call_member_unknown');
    }
    if (type === 'set') await this.requireSupport(to, peer);

    const envelope: CallSignalEnvelope = {
      v: 1,
      type,
      id,
      sender: ownJid,
      recipient: bareJid(peer),
      routeTo: to,
      issuedAt: this.env.now(),
      nonce: this.env.nonce(),
      jingle: serializeSignalTree(jingle),
    };
    const text = JSON.stringify(envelope);
    if (isTooLongToSend(text)) throw new CallSignalSecurityError('Call signal is too large');
    const sealed = await this.env.encrypt(bareJid(peer), text).catch(() => null);
    if (this.env.localJid() !== ownJid) {
      throw new CallSignalSecurityError('Account changed during call encryption');
    }
    const encrypted = onlyEncrypted(sealed);
    if (!encrypted) throw new CallSignalSecurityError();
    return xml('iq', iq.attrs, xml('call', { xmlns: CALL_SIGNAL_NS }, encrypted));
  }

  /** The IQ with the signal that was sealed in it. Fails on every mismatch. */
  async open(iq: XmlElement): Promise<XmlElement> {
    const ownJid = this.local();
    const { type, from, id } = iq.attrs;
    const encrypted = readEncrypted(iq);
    if (!isCallType(type) || !isCallJid(from) || !id) {
      throw new CallSignalSecurityError('Unauthenticated call signal');
    }
    const peer = this.env.peerIdentity(from);
    if (!peer) throw new CallSignalSecurityError('Unknown encrypted call identity');
    // Read before waiting: it was sent to the name that this device had in the room until now.
    const roomRoute = this.env.localRoomRoute(from);

    const text = await this.env.decrypt(
      xml('message', { from: peer, to: ownJid, id, type: 'chat' }, encrypted),
    );
    if (this.env.localJid() !== ownJid) {
      throw new CallSignalSecurityError('Account changed during call authentication');
    }
    if (!text || isTooLarge(text)) throw new CallSignalSecurityError('Call authentication failed');

    const envelope = parseJson(text);
    const isMeant =
      isCallEnvelope(envelope) &&
      envelope.type === type &&
      // A room gives each request an id of its own on the way.
      (roomRoute !== null || envelope.id === id) &&
      bareJid(envelope.sender) === bareJid(peer) &&
      bareJid(envelope.recipient) === bareJid(ownJid) &&
      isFresh(envelope.issuedAt, this.env.now());
    if (!isMeant) throw new CallSignalSecurityError('Encrypted call context does not match');
    if (roomRoute && envelope.routeTo !== roomRoute) {
      throw new CallSignalSecurityError('Encrypted call room does not match');
    }
    if (!roomRoute && bareJid(envelope.routeTo) !== bareJid(ownJid)) {
      throw new CallSignalSecurityError('Encrypted call recipient does not match');
    }
    const sender = bareJid(envelope.sender);
    if (this.seen.has(sender, envelope.nonce)) {
      throw new CallSignalSecurityError('Encrypted call replay rejected');
    }
    const jingle = buildSignalTree(envelope.jingle);
    if (!jingle.is('jingle', NS.JINGLE) || !jingle.attrs.sid || !jingle.attrs.action) {
      throw new CallSignalSecurityError('Invalid encrypted Jingle');
    }
    if (!this.seen.accept(sender, envelope.nonce)) {
      throw new CallSignalSecurityError('Encrypted call replay buffer is full');
    }
    this.supported.add(clientKey(from, peer));
    const opened = xml('iq', iq.attrs, jingle);
    this.authenticated.add(opened);
    return opened;
  }

  /** True only for the very element that `open` gave. */
  isAuthenticated(iq: XmlElement): boolean {
    return this.authenticated.has(iq);
  }

  /** For a handler that answers later: the answer waits for it. */
  deferReply(iq: XmlElement, answer: Promise<IqAnswer>): void {
    if (!this.isAuthenticated(iq)) throw new CallSignalSecurityError('Unauthenticated call reply');
    this.replies.set(iq, answer);
  }

  reply(iq: XmlElement): Promise<IqAnswer> {
    return this.replies.get(iq) ?? Promise.resolve(true);
  }

  /** The own JID; what was learned under another account is forgotten with it. */
  private local(): string {
    const ownJid = this.env.localJid();
    if (!isCallJid(ownJid)) throw new CallSignalSecurityError(undefined, 'call_without_session');
    if (bareJid(ownJid) !== this.account) {
      this.account = bareJid(ownJid);
      this.supported.clear();
      this.discovery.clear();
      this.seen.belongsTo(this.account);
    }
    return ownJid;
  }

  private async requireSupport(jid: string, peer: string): Promise<void> {
    const key = clientKey(jid, peer);
    if (this.supported.has(key)) return;
    const running = this.discovery.get(key) ?? this.discover(jid, key);
    if (!(await running)) throw new CallSignalSecurityError(undefined, 'call_needs_update');
  }

  /** Calls to one address that begin together ask once. */
  private discover(jid: string, key: string): Promise<boolean> {
    const { account } = this;
    const query = within(SUPPORT_LIMIT_MS, this.env.supports(jid))
      .catch(() => false)
      .then((isSupported) => {
        if (this.discovery.get(key) === query) this.discovery.delete(key);
        if (isSupported && account === this.account) this.supported.add(key);
        return isSupported;
      });
    this.discovery.set(key, query);
    return query;
  }
}

/** A name in a room is free again when its owner has left it, and the next one has another client. */
function clientKey(address: string, peer: string): string {
  return `${address} ${bareJid(peer)}`;
}

function readEncrypted(iq: XmlElement): XmlElement {
  const [call, ...others] = iq.getChildElements();
  if (!iq.is('iq') || !call?.is('call', CALL_SIGNAL_NS) || others.length > 0) {
    throw new CallSignalSecurityError('Unauthenticated call signal');
  }
  const [encrypted, ...more] = call.getChildElements();
  if (!encrypted?.is('encrypted', NS.OMEMO) || more.length > 0 || !hasBoundedPayload(encrypted)) {
    throw new CallSignalSecurityError('Invalid encrypted call payload');
  }
  return encrypted;
}

function isCallEnvelope(value: unknown): value is CallSignalEnvelope {
  return (
    isRecord(value) &&
    value.v === 1 &&
    isCallJid(value.sender) &&
    isCallJid(value.recipient) &&
    isCallJid(value.routeTo) &&
    isNonce(value.nonce)
  );
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new CallSignalSecurityError('Invalid encrypted call context');
  }
}

function isCallType(type: unknown): type is 'set' | 'result' {
  return type === 'set' || type === 'result';
}

function isCallJid(jid: unknown): jid is string {
  return isJid(jid, MAX_JID_LENGTH);
}

function within<Result>(limitMs: number, work: Promise<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('timeout')), limitMs);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
