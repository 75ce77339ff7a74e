import { perAccount } from '../../chats/account';
import { isOccupant } from '../../chats/live-rooms';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { sendTerminate } from '../../media/jingle/send';
import { shareIceServers } from '../../media/peer/ice-servers';
import { ownNick } from '../../messaging/rooms/own-presence';
import { OneWaySession, type OneWayTerms } from './session';

/** A device in a cabin offers to show or play something, or to watch. */
export interface OneWayOffer {
  room: BareJid;
  nick: string;
  /** What else the element says that the offer begins with. */
  attrs: Readonly<Record<string, string | undefined>>;
}

interface OneWayKind {
  /** The element that an offer begins with, and that says what it is for. */
  name: string;
  xmlns: string;
  /** Begins the ids of own offers. */
  prefix: string;
  /** null refuses it. */
  answer(offer: OneWayOffer): OneWayTerms | null;
  /** A session has begun or ended. */
  onChange?(): void;
}

/**
 * Media that goes one way, from a device in a cabin to another one. A feature makes one of these with
 * what it answers to offers and puts its `handleIq` into the plan; `offer()` begins a session with
 * somebody, and each session ends with the `life` in its terms.
 */
export class OneWaySessions {
  private readonly running = new Set<OneWaySession>();
  private readonly iceServers = perAccount(shareIceServers);

  constructor(private readonly kind: OneWayKind) {}

  /** Those that others have asked for. */
  get answered(): readonly OneWaySession[] {
    return [...this.running].filter(({ role }) => role === 'responder');
  }

  /** What fails is told to `onEnd` of the terms. */
  offer(
    room: BareJid,
    nick: string,
    terms: OneWayTerms,
    attrs: OneWayOffer['attrs'] = {},
  ): OneWaySession {
    const { name, xmlns, prefix } = this.kind;
    const session = this.begin({
      ...{ ...terms, to: `${room}/${nick}`, sid: newStanzaId(prefix), role: 'initiator' },
      about: [xml(name, { xmlns, room, ...attrs })],
    });
    void session.initiate();
    return session;
  }

  /** The user has decided about somebody's device. */
  readonly noteTrust = (): void => {
    for (const session of [...this.running]) session.noteTrust();
  };

  /** Takes what belongs to these sessions. */
  readonly handleIq = (iq: XmlElement): boolean => {
    const jingle = iq.getChild('jingle', NS.JINGLE);
    if (!jingle) return false;
    const { from = '' } = iq.attrs;
    const { action, sid } = jingle.attrs;
    const { name, xmlns } = this.kind;
    const about = action === 'session-initiate' ? jingle.getChild(name, xmlns) : undefined;
    // A refusal would tell a stranger that this device is on.
    if (about?.attrs.room?.trim() && isOccupant(from)) {
      this.takeOffer(from, jingle, about.attrs);
      return true;
    }
    const session = [...this.running].find((one) => one.sid === sid && one.to === from);
    session?.take(jingle);
    return session !== undefined;
  };

  private takeOffer(from: string, jingle: XmlElement, attrs: OneWayOffer['attrs']): void {
    const { sid = '' } = jingle.attrs;
    const [room, nick] = [bareJid(from), jidResource(from)];
    const isOther = nick !== ownNick(room);
    const isHere = bareJid(attrs.room?.trim() ?? '') === room;
    const terms = isOther && isHere ? this.kind.answer({ room, nick, attrs }) : null;
    if (!terms) {
      void sendTerminate(from, sid, 'decline');
      return;
    }
    // He has begun anew, perhaps after his application was started again.
    for (const one of this.answered) if (one.to === from) void one.close('success');
    void this.begin({ ...terms, to: from, sid, role: 'responder' }).answer(jingle);
  }

  private begin(
    options: Omit<ConstructorParameters<typeof OneWaySession>[0], 'iceServers'>,
  ): OneWaySession {
    const session = new OneWaySession({ ...options, iceServers: this.iceServers()() });
    this.running.add(session);
    session.over.addEventListener('abort', () => {
      this.running.delete(session);
      this.kind.onChange?.();
    });
    this.kind.onChange?.();
    return session;
  }
}
