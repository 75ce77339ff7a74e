import { chatName } from '../../chats/chat-name';
import { type BareJid, bareJid } from '../../common/jid';
import { dismissQuestion, offer } from '../../kit/question';
import { mayLearnPin, ownerOf, settleOwner } from '../book';
import { linkDevicesOf, linkDevicesWith, searchNumber } from '../cards';
import { type DeskId, formatDeskId } from '../desk-id';
import { isChallenge, type LinkChallenge, pinProof } from '../pin';
import { type LinkSignal, readDetails } from '../signal';
import { type LinkSession, NO_SESSION, useLinkSession } from '../state';
import { Talk, WAIT_MS } from './talk';

const SEARCH_MS = 12_000;
const MOST_EARLY = 40;
const NOT_FOUND = 'Номер не нашёлся. Компьютер должен быть в сети и в вашем списке.';
const NO_ANSWER = 'Не ответили';
const SILENT = 'Компьютер не отвечает. Он должен быть включён и в сети.';
const NO_COMPUTER = 'Ответил не компьютер. Ваш экран никому не виден.';
const BY_PIN =
  'Ждём этот компьютер. Если доступ без подтверждения включён, экран откроется сам. Если выключен, там нужно нажать «Принять».';

/** By `why` of a refusal. */
const REFUSALS = new Map<unknown, string>([
  ['pin', 'PIN не подошёл.'],
  ['closed', 'Вам закрыли доступ к этому компьютеру.'],
  ['nopin', 'На компьютере не задан PIN.'],
  ['wait', 'Слишком много неверных PIN. Попробуйте позже.'],
]);
/** The person has refused, and so speaks for their other devices. */
export const PERSON_REFUSES = 'no';

/** Whom the user wants to reach. */
export interface Wanted {
  /** Nobody, where only the number is known. */
  readonly person: BareJid | null;
  /** Any of these devices, or every one of the person's when there are none. */
  readonly numbers: readonly DeskId[];
  /** Opens the computer without anybody there. */
  readonly pin: string;
}

/** A session that the user begins. */
export class OutgoingTalk extends Talk {
  /** The devices that ring. */
  private readonly ringing = new Set<string>();
  /** An offer may overtake the answer that it follows. */
  private early: LinkSignal[] = [];
  private isAsking = false;
  /** Has said the number of a computer that hasn't answered yet, and that may just be slower. */
  private substitute: LinkSignal | null = null;
  /** What is called has said before that it is a computer: the user wants to see it, not to be seen. */
  private seeksComputer = false;

  constructor(
    sid: string,
    private readonly wanted: Wanted,
    onLost: (session: LinkSession) => void,
  ) {
    super(sid, onLost);
    const { person, numbers, pin } = wanted;
    const note = person ? 'Ждём ответ. Окно Link открыто.' : 'Ищем этот номер среди своих.';
    useLinkSession.setState({
      ...NO_SESSION,
      ...{ phase: person ? 'out' : 'seek', peer: person, peerKind: 'windows', caller: true },
      note: person && pin ? BY_PIN : note,
    });
    void this.line.askServers();
    this.timers.start('answer', WAIT_MS, () => void this.leave(NO_ANSWER));
    if (person && numbers.length === 0) void this.call(linkDevicesOf(person));
    else void this.search();
  }

  /** Whether the user calls this person. Anybody can say that a number is theirs. */
  isFor({ person }: LinkSignal): boolean {
    return !this.isUp && useLinkSession.getState().peer === person;
  }

  /** A device says its number: perhaps the one that is looked for, or the person is there only now. */
  async takeCard(card: LinkSignal): Promise<void> {
    const { id, person, from } = card;
    const { pin, numbers } = this.wanted;
    const isAny = numbers.length === 0;
    const isWanted = (isAny || numbers.includes(id)) && (this.wanted.person ?? person) === person;
    if (!isWanted || this.isUp || this.isAsking) return;
    // It has started anew, or compared the caller's device only now; one that still rings just goes on. A PIN
    // is asked for once: whoever doesn't answer has given a wrong one.
    if (this.ringing.has(from) && pin && !isAny) return;
    const owner = ownerOf(id);
    if (!isAny && owner?.jid !== person) return;
    if (pin && !this.mayProveTo(card)) {
      const isSubstitute = owner?.deviceId !== card.deviceId;
      if (isSubstitute && (this.timers.isRunning('search') || this.ringing.size > 0)) {
        this.substitute = card;
        return;
      }
      const isNew = isSubstitute || this.wanted.person !== null;
      const isTrue = await this.ask(card, isNew);
      if (this.isOver) return;
      if (!isTrue && isNew) {
        await this.leave();
        return;
      }
      settleOwner(card, isTrue);
      // Somebody else may have it.
      if (!isTrue) {
        await this.search();
        return;
      }
    }
    this.timers.stop('search');
    await this.call([from]);
  }

  override take(signal: LinkSignal): void {
    const { from, id, action } = signal;
    if (this.party) {
      super.take(signal);
      // Two devices have agreed at once, and this is the later one.
      if (action === 'accept' && !this.isWith(signal)) void this.dismiss(from);
      return;
    }
    const { numbers } = this.wanted;
    if (!this.ringing.has(from) || (numbers.length > 0 && !numbers.includes(id))) return;
    if (action === 'challenge') void this.prove(signal);
    else if (action === 'accept') this.takeAccept(signal);
    else if (action === 'deny' || action === 'bye') this.takeRefusal(signal);
    else if (this.early.length < MOST_EARLY) this.early.push(signal);
  }

  protected override listeners(): readonly string[] {
    return this.party ? super.listeners() : [...this.ringing];
  }

  private async search(): Promise<void> {
    const { person, numbers } = this.wanted;
    this.timers.start('search', SEARCH_MS, () => {
      if (this.substitute) {
        void this.takeCard(this.substitute);
        return;
      }
      // Whoever isn't let in any more gets no answer to a search, but one to a call.
      if (person) void this.call(linkDevicesWith(numbers, person));
      this.update({ note: person ? SILENT : NOT_FOUND });
    });
    this.timers.start('answer', WAIT_MS, () => void this.leave(person ? NO_ANSWER : NOT_FOUND));
    for (const id of numbers) {
      if (this.isOver) return;
      const owner = person ?? ownerOf(id)?.jid;
      await this.attempt(searchNumber(id, owner && linkDevicesOf(owner)));
    }
  }

  private async call(addresses: readonly string[]): Promise<void> {
    const { pin, numbers } = this.wanted;
    this.seeksComputer ||= numbers.some((id) => ownerOf(id)?.kind === 'windows');
    for (const address of addresses) {
      if (this.isOver || this.party) return;
      const isNew = !this.ringing.has(address);
      this.ringing.add(address);
      const peer = bareJid(address);
      this.update({ phase: 'out', peer, ...(pin && { note: BY_PIN }) });
      // One that starts anew again and again keeps nobody waiting.
      if (isNew) this.timers.start('answer', WAIT_MS, () => void this.leave(NO_ANSWER));
      await this.attempt(this.send(address, 'hello', pin ? { open: true } : undefined));
    }
  }

  private mayProveTo(signal: LinkSignal): boolean {
    return mayLearnPin(signal, this.wanted.person !== null);
  }

  /** `isNew`: the person is known, but not this device as their computer. */
  private async ask({ id, person }: LinkSignal, isNew: boolean): Promise<boolean> {
    this.isAsking = true;
    this.timers.stop('search');
    this.timers.start('answer', WAIT_MS, () => this.end());
    const dismiss = () => this.isAsking && dismissQuestion();
    this.life.signal.addEventListener('abort', dismiss);
    const number = formatDeskId(id);
    const name = chatName(person);
    // The session's window may lie over the question.
    if (isNew) this.update({ note: 'Ответьте на вопрос в главном окне.' });
    const question = isNew
      ? `У «${name}» новый компьютер или новые ключи?\nНомер ${number} – не то устройство, что раньше. Если ничего не меняли, PIN узнает чужой.`
      : `Номер ${number} – это «${name}»?\nPIN узнает этот человек, и никто другой.`;
    const isTrue = await offer(question, 'Да, отправить PIN');
    this.isAsking = false;
    return isTrue;
  }

  private async prove(signal: LinkSignal): Promise<void> {
    const { pin } = this.wanted;
    const challenge = readDetails(signal);
    if (!pin || useLinkSession.getState().phase !== 'out' || !this.mayProveTo(signal)) return;
    if (!isChallenge(challenge)) {
      await this.leave('Компьютер прислал пустую проверку.');
      return;
    }
    this.update({ phase: 'pin', note: 'PIN отправлен. Ждём экран.' });
    const mac = await pinProof(pin, challenge as unknown as LinkChallenge);
    await this.attempt(this.send(signal.from, 'proof', { mac }), 'Проверка не отправилась.');
  }

  private takeAccept(signal: LinkSignal): void {
    const { person, id, from, kind } = signal;
    if (this.seeksComputer && kind !== 'windows') {
      void this.leave(NO_COMPUTER);
      return;
    }
    this.party = { person, id, address: from };
    this.followWelcome(signal);
    for (const address of this.ringing) {
      if (address !== from) void this.dismiss(address);
    }
    const isByPin = useLinkSession.getState().phase === 'pin';
    // There, control goes on by itself.
    const note = isByPin ? 'Связь есть. Экран открывает компьютер.' : undefined;
    this.connect({ peer: person, peerKind: kind, note });
    for (const early of this.early.splice(0)) super.take(early);
  }

  /** Others may still say yes. */
  private takeRefusal(signal: LinkSignal): void {
    const { why } = readDetails(signal);
    this.ringing.delete(signal.from);
    if (this.ringing.size > 0 && why !== PERSON_REFUSES) return;
    void this.leave(REFUSALS.get(why) ?? 'Не пустили.');
  }
}
