import { showDesktopNotification } from '../../alerts/notifications';
import { chatName } from '../../chats/chat-name';
import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { appLog } from '../../platform/log';
import { isLinkDenied, isUnattended } from '../cards';
import { hasLinkPin, ownPinRecord } from '../own-pin';
import { constantTimeEqual, newLinkNonce, recordProof } from '../pin';
import { createPinThrottle, type PinLock } from '../pin-throttle';
import { type LinkSignal, readDetails, sendLinkSignal } from '../signal';
import { type LinkSession, linkRole, NO_SESSION, useLinkSession } from '../state';
import { PERSON_REFUSES } from './outgoing';
import { Talk, WAIT_MS } from './talk';

const ASKING =
  'Хотят связаться. Экран откроется, только если примете и на компьютере выберете монитор.';
/** Nobody can see this device. */
const ASKING_TO_TALK = 'Хотят связаться. Если примете, сможете говорить, писать и слать файлы.';
/** The log knows no names. */
const SECRET = { isSecret: true };
const CHECKING = 'Проверяем PIN. Экран ещё закрыт.';
const OPENED = 'PIN подошёл. Открываю экран и управление.';
/** Else whoever knows the PIN would be back before the user could change it. */
const SENT_AWAY_MS = 10 * 60_000;

/** Lives as long as the program, so that no other account or session opens its locks. */
const throttle = createPinThrottle();
/** When the user has sent somebody away: for a while a PIN isn't enough, and somebody here has to agree. */
const sentAwayAt = new Map<BareJid, number>();

/** The user gives somebody control, or takes it away: with a PIN alone they would come back and have it again. */
export function noteControl(person: BareJid, isGiven: boolean): void {
  if (isGiven) sentAwayAt.delete(person);
  else sentAwayAt.set(person, performance.now());
}

/** Why somebody can't even ask; null when they can. */
export function refusalOf(hello: LinkSignal): string | null {
  if (isLinkDenied(hello.person)) return 'closed';
  if (!wantsIn(hello)) return null;
  if (!hasLinkPin()) return 'nopin';
  return throttle.wait(hello.person) > 0 ? 'wait' : null;
}

export function refuse({ from, sid }: Pick<LinkSignal, 'from' | 'sid'>, why?: string): void {
  sendLinkSignal(from, 'deny', sid, why && { why }).catch((error) => {
    appLog.info('webrtc', '[link] refusal not sent', error);
  });
}

/** Somebody wants to be connected with this device. */
export class IncomingTalk extends Talk {
  private readonly nonce = newLinkNonce();
  private isProving = false;

  /** `isAgreed`: the user wants the same, and needs no question. */
  constructor(hello: LinkSignal, isAgreed: boolean, onLost: (session: LinkSession) => void) {
    super(hello.sid, onLost);
    const { person, id, from, kind } = hello;
    this.party = { person, id, address: from };
    const record = wantsIn(hello) ? ownPinRecord() : null;
    const role = linkRole({ ...NO_SESSION, peerKind: kind });
    // Whoever wanted to see the other computer has not agreed to show this one, whatever that calls itself.
    const isUp = isAgreed && role !== 'host';
    const phase = record ? 'pin' : isUp ? 'up' : 'in';
    const session = { ...NO_SESSION, phase, peer: person, peerKind: kind } as const;
    const asking = role === 'host' ? ASKING : ASKING_TO_TALK;
    useLinkSession.setState({ ...session, note: record ? CHECKING : asking });
    this.timers.start('answer', WAIT_MS, () => this.end());
    this.followWelcome(hello);
    this.line.prepare(role, false);
    if (record) {
      const { iterations, salt } = record;
      // Whoever only knocks keeps others out, so it counts as a wrong PIN.
      this.life.signal.addEventListener('abort', () => this.isProving || throttle.fail(person));
      void this.attempt(
        this.send(from, 'challenge', { iter: iterations, salt, nonce: this.nonce }),
      );
    } else if (isUp) this.letIn(from);
  }

  accept(): void {
    if (!this.party || useLinkSession.getState().phase !== 'in') return;
    sentAwayAt.delete(this.party.person);
    this.letIn(this.party.address);
  }

  deny(): void {
    if (!this.party || useLinkSession.getState().phase !== 'in') return;
    refuse({ from: this.party.address, sid: this.sid }, PERSON_REFUSES);
    sentAwayAt.set(this.party.person, performance.now());
    this.end();
  }

  override stop(note?: string): Promise<void> {
    if (this.party) sentAwayAt.set(this.party.person, performance.now());
    return super.stop(note);
  }

  override take(signal: LinkSignal): void {
    if (signal.action === 'proof' && this.isWith(signal)) void this.takeProof(signal);
    else super.take(signal);
  }

  private letIn(address: string, isUnattended = false): void {
    void this.attempt(this.send(address, 'accept'));
    this.connect(isUnattended ? { note: OPENED } : {}, isUnattended);
  }

  private async takeProof(signal: LinkSignal): Promise<void> {
    const { person } = signal;
    const { mac } = readDetails(signal);
    // One answer to each question, however often it comes.
    if (useLinkSession.getState().phase !== 'pin' || this.isProving) return;
    this.isProving = true;
    // The user may have changed the PIN meanwhile, or closed the computer.
    const record = isUnattended() && !isLinkDenied(person) ? ownPinRecord() : null;
    const expected = record && (await recordProof(record, this.nonce));
    if (this.isOver) return;
    if (!expected || typeof mac !== 'string' || !constantTimeEqual(mac, expected)) {
      if (expected) this.noteLock(throttle.fail(person));
      refuse(signal, expected ? 'pin' : 'closed');
      this.end(`Чужой PIN не подошёл. Кто пробовал: ${chatName(person)}.`);
      return;
    }
    throttle.pass(person);
    const name = chatName(person);
    this.letIn(signal.from, true);
    showToast(`${name} вошёл по PIN. Остановить – на плашке «Идёт сеанс».`, SECRET);
    // Whoever isn't at the window has to know as well.
    const notice = { title: 'Link', body: `${name} вошёл по PIN`, peerJid: person, force: true };
    void showDesktopNotification(notice);
  }

  private noteLock(lock: PinLock | null): void {
    if (!lock || !this.party) return;
    const time = lockTime(lock.ms);
    appLog.warn('webrtc', '[link] many wrong PINs', { ...lock, person: this.party.person });
    showToast(
      lock.isForAll
        ? `Много неверных PIN подряд. Вход закрыт для всех на ${time}.`
        : `${chatName(this.party.person)} 5 раз ввёл неверный PIN. Вход закрыт на ${time}.`,
      SECRET,
    );
  }
}

/** Whether a PIN is to open this computer; else somebody here has to agree. */
function wantsIn(hello: LinkSignal): boolean {
  const at = sentAwayAt.get(hello.person) ?? Number.NEGATIVE_INFINITY;
  const isSentAway = performance.now() - at < SENT_AWAY_MS;
  return readDetails(hello).open === true && isUnattended() && !isSentAway;
}

function lockTime(ms: number): string {
  return ms < 60_000 ? `${Math.round(ms / 1000)} с` : `${Math.round(ms / 60_000)} мин`;
}
