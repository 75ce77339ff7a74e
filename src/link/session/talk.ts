import { isFriend } from '../../calls/controller';
import { whenOnline } from '../../calls/when-online';
import { chatName } from '../../chats/chat-name';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import type { LogStep } from '../../media/peer/report';
import { createTimers } from '../../media/peer/timers';
import { resolveDeviceTrust } from '../../omemo/trust';
import { currentCall } from '../../platform/current-call';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';
import { isLinkDenied } from '../cards';
import { DeskLine } from '../desk/line';
import type { DeskWork } from '../desk/work';
import type { DeskId } from '../desk-id';
import { type LinkAction, type LinkBody, type LinkSignal, sendLinkSignal } from '../signal';
import { type LinkSession, linkRole, NO_SESSION, useLinkSession } from '../state';

/** Nobody waits longer for an answer, and nobody else is kept out longer. */
export const WAIT_MS = 60_000;

const CONNECTED =
  'Связь есть. Экран открывает компьютер. Управление выключено, пока там не нажмут кнопку.';
const FLOODED = 'С той стороны слишком много сообщений сразу. Сеанс закрыт.';

/** The device over there, once it has spoken. */
interface Party {
  readonly person: BareJid;
  readonly id: DeskId;
  /** Another one after it has lost its line. */
  address: string;
}

/**
 * A session from its first sign to its end. All that it opens and waits for ends with it, so nothing
 * of it reaches into the next one.
 */
export abstract class Talk {
  protected readonly life = new AbortController();
  protected readonly timers = createTimers(this.life.signal);
  protected party: Party | undefined;
  protected readonly line: DeskLine;
  private heardAt = 0;

  constructor(
    readonly sid: string,
    /** The connection is gone for good; tells what the session was. */
    onLost: (session: LinkSession) => void,
  ) {
    this.line = new DeskLine({
      life: this.life.signal,
      log,
      tell: (action, body) => this.send(this.party?.address ?? '', action, body),
      onPath: (isThere) =>
        this.update({
          lost: !isThere,
          note: isThere ? 'Связь вернулась.' : 'Связь оборвалась. Восстанавливаем.',
        }),
      onClosed: () => this.endThere(),
      onFlood: () => void this.stop(FLOODED),
      onLost: (note, wasConnected) => {
        const session = useLinkSession.getState();
        void this.leave(note);
        if (wasConnected) onLost(session);
      },
    });
  }

  get isOver(): boolean {
    return this.life.signal.aborted;
  }

  get isUp(): boolean {
    return !this.isOver && useLinkSession.getState().phase === 'up';
  }

  /** Whether the session is with this very device. */
  isWith({ person, id }: LinkSignal): boolean {
    return this.party?.person === person && this.party.id === id;
  }

  /** Said before the last word that came from there. */
  isOutdated({ ts }: LinkSignal): boolean {
    return ts < this.heardAt;
  }

  /** Obeys what the other device says about this session. */
  take(signal: LinkSignal): void {
    if (!this.party || !this.isWith(signal)) return;
    this.party.address = signal.from;
    this.heardAt = Math.max(this.heardAt, signal.ts);
    const { action, body } = signal;
    if (action === 'bye') this.endThere();
    // Before both want it an answer would open the channel past the question, and past the PIN.
    const isOfDesk = action === 'offer' || action === 'answer' || action === 'ice';
    if (isOfDesk && this.isUp) this.line.take(action, body);
  }

  /** None before the other device is there. */
  get work(): DeskWork | undefined {
    return this.isUp ? this.line.work : undefined;
  }

  setMic(isOn: boolean): Promise<string | null> {
    return this.line.setMic(isOn);
  }

  write(text: string): string | null {
    return this.line.write(text);
  }

  /** Ends it, and tells those over there who count on it. Resolves once they know. */
  async leave(note = ''): Promise<void> {
    const others = this.listeners();
    this.end(note);
    await Promise.all(others.map((address) => this.dismiss(address)));
  }

  /** The user doesn't want it any more. */
  stop(note?: string): Promise<void> {
    return this.leave(note);
  }

  /** Says that it is over, or was never meant for this device; resolves in any case. */
  protected async dismiss(address: string): Promise<void> {
    await sendLinkSignal(address, 'bye', this.sid).catch((error) => {
      log('warn', 'goodbye not sent', `${error}`);
    });
  }

  /** Ends it here alone. */
  end(note = ''): void {
    if (this.isOver) return;
    this.life.abort();
    useLinkSession.setState({ ...NO_SESSION, note });
  }

  /** Whoever over there has heard of this session. */
  protected listeners(): readonly string[] {
    return this.party ? [this.party.address] : [];
  }

  /** The other side has ended it: what was on the screen goes, and the user hears why. */
  private endThere(): void {
    if (this.isUp && this.party) {
      // The log knows no names.
      showToast(`${chatName(this.party.person)}: сеанс закончен.`, { isSecret: true });
    }
    this.end();
  }

  /** Whom the user doesn't let in any more, or takes off the list, goes at once, and so does a refused device. */
  protected followWelcome({ person, deviceId }: LinkSignal): void {
    const look = () => {
      const session = useLinkSession.getState();
      // Nobody has to be let in to be visited.
      const isVisitor = !session.caller || linkRole(session) === 'host';
      const isWelcome = isFriend(person) && !(isVisitor && isLinkDenied(person));
      const trust = resolveDeviceTrust(person, deviceId, { recordUnknown: false });
      if (!isWelcome || !trust.allowEncrypt) void this.leave();
    };
    const stops = [
      useSettings.subscribe(look),
      useSession.subscribe(({ contacts }, before) => {
        if (contacts !== before.contacts) look();
      }),
    ];
    this.life.signal.addEventListener('abort', () => {
      for (const stop of stops) stop();
    });
  }

  /** Both sides want it. */
  protected connect(change: Partial<LinkSession> = {}, isUnattended = false): void {
    for (const wait of ['answer', 'search']) this.timers.stop(wait);
    currentCall.begin(this.life.signal);
    const session = { ...useLinkSession.getState(), ...change };
    const role = linkRole(session);
    const note = change.note ?? (role === 'files' ? 'Связь есть.' : CONNECTED);
    this.update({ ...session, phase: 'up', note });
    this.line.open(role, session.caller, isUnattended);
  }

  protected update(change: Partial<LinkSession>): void {
    if (!this.isOver) useLinkSession.setState(change);
  }

  /** Over there somebody waits meanwhile, if the line to the server has just broken. */
  protected async send(to: string, action: LinkAction, body?: LinkBody): Promise<void> {
    await whenOnline(this.life.signal);
    await sendLinkSignal(to, action, this.sid, body);
  }

  /** Nothing comes of the session when this doesn't leave. */
  protected async attempt(sending: Promise<void>, note?: string): Promise<void> {
    try {
      await sending;
    } catch (error) {
      if (!this.isOver) this.end(note ?? errorText(error));
    }
  }

  /** The same where nothing is left to do about a failure. */
  protected tell(to: string, action: LinkAction, body?: LinkBody): void {
    this.send(to, action, body).catch((error) => {
      if (!this.isOver) log('warn', `${action} not sent`, `${error}`);
    });
  }
}

const log: LogStep = (level, text, data) => {
  appLog[level === 'ok' ? 'info' : level]('webrtc', `[link] ${text}`, data);
};
