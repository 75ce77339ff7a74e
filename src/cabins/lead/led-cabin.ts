import { cabinPeople } from '../../calls/group/cabin-state';
import { sendRoomPresence } from '../../calls/group/presence';
import { isDeviceNick } from '../../chats/device-nicks';
import { liveRoom } from '../../chats/live-rooms';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import type { BareJid } from '../../common/jid';
import { giveBackDeviceNick, takeDeviceNick } from '../../messaging/rooms/device-nick';
import { ownNick } from '../../messaging/rooms/own-presence';
import { unapprovedIn } from '../../messaging/rooms/readers';
import { isMucSendReady } from '../../messaging/rooms/standing';
import { appLog } from '../../platform/log';
import { sendControl } from '../../signals/sealing';
import { steadyNow } from './clock';
import { Lead, type Seat } from './lead';
import { encodeLeadMessage, musicElement } from './wire';

const LOOK_MS = 1000;
const GOODBYE_MS = 2000;

/**
 * One cabin as its devices know it: who sits there, who leads, and by which clock. Whatever they do
 * together asks here. All of it ends with `leave`.
 */
export class LedCabin {
  readonly lead: Lead;
  /** The others would understand a question. */
  isHeard = false;
  private readonly life = new AbortController();
  /** The others know this device by a name of its own, talking or not. */
  private readonly named: Promise<void>;
  /** Whoever has been here since this began, by nick. */
  private readonly people = new Map<string, BareJid>();

  constructor(readonly room: BareJid) {
    const { signal } = this;
    this.named = this.showDevice();
    this.lead = new Lead(
      {
        send: (message, to) => this.send(musicElement(encodeLeadMessage(message)), to),
        ownNick: () => this.ownNick,
        seats: () => this.seats(),
        newId: () => newStanzaId('pg'),
        now: steadyNow,
      },
      signal,
    );
    const timer = setInterval(() => this.look(), LOOK_MS);
    signal.addEventListener('abort', () => clearInterval(timer));
    void this.named.then(() => this.look());
  }

  get signal(): AbortSignal {
    return this.life.signal;
  }

  get ownNick(): string {
    return ownNick(this.room);
  }

  /** Resolves when the others can go on. */
  async leave(): Promise<void> {
    const handedOver = this.lead.handOver(this.lead.successor()).catch(() => {});
    await Promise.race([handedOver, new Promise((resolve) => setTimeout(resolve, GOODBYE_MS))]);
    this.life.abort();
  }

  /** Whether the device with this nick sits in the cabin. */
  isHere(nick: string): boolean {
    return this.seats().some((seat) => seat.nick === nick);
  }

  /** Whoever only belongs to the cabin has no say. A leader's goodbye may open when he has gone. */
  hasSay(nick: string): boolean {
    return nick === this.lead.leader || this.isHere(nick);
  }

  /** What people have brought stays when they go. */
  personOf(nick: string): BareJid | null {
    return liveRoom(this.room).occupants.get(nick) ?? this.people.get(nick) ?? null;
  }

  /** Takes the lead. false when somebody else has it. */
  async claim(): Promise<boolean> {
    await this.named;
    return this.lead.claim();
  }

  /** Where nobody leads, this device does: else whatever the user wants would reach nobody. */
  async findLeader(): Promise<void> {
    await this.named;
    if (!this.lead.isLed) await this.lead.claim();
  }

  /** Sealed, to everybody in the cabin or to one device. */
  async send(element: XmlElement, to?: string): Promise<void> {
    const hints = (to ? ['no-store', 'no-copy'] : ['no-store']).map((hint) =>
      xml(hint, { xmlns: NS.HINTS }),
    );
    const address = to ? `${this.room}/${to}` : this.room;
    await sendControl('music', address, to ? 'chat' : 'groupchat', element, {
      beside: hints,
      isWanted: () => !this.signal.aborted,
    });
  }

  private async showDevice(): Promise<void> {
    const { room } = this;
    const log = (error: unknown) => appLog.info('music', 'device not shown in the cabin', error);
    this.signal.addEventListener('abort', () => void giveBackDeviceNick(room).catch(log));
    await takeDeviceNick(room)
      .then(() => sendRoomPresence(room))
      .catch(log);
  }

  /** Whoever has a name of his own there sits in the cabin; all other members only belong to it. */
  private seats(): Seat[] {
    const said = cabinPeople(this.room);
    return [...liveRoom(this.room).occupants.keys()]
      .filter(isDeviceNick)
      .map((nick) => ({ nick, isDesktop: said.get(nick)?.plat === 'exe' }));
  }

  private look(): void {
    if (this.signal.aborted) return;
    this.askWhenHeard();
    for (const [nick, person] of liveRoom(this.room).occupants) {
      if (person) this.people.set(nick, person);
    }
    this.lead.tellChange();
  }

  /** After coming in, after a break of the line, and when the members have been agreed to. */
  private askWhenHeard(): void {
    const { room } = this;
    const isNamed = isMucSendReady(room) && isDeviceNick(this.ownNick);
    const isHeard = isNamed && unapprovedIn(room).length === 0;
    if (isHeard && !this.isHeard) {
      this.lead.ask().catch((error) => appLog.info('music', 'state not asked for', error));
    }
    this.isHeard = isHeard;
  }
}
