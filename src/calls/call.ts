import { NS, type XmlElement, xml } from '../chats/stanza';
import { ownValue } from '../common/record';
import { showError } from '../kit/toast';
import type { OwnVideo } from '../media/own/video';
import type { MediaEngine } from '../media/peer/engine';
import type { LogStep } from '../media/peer/report';
import { createTimers } from '../media/peer/timers';
import { omemoManager } from '../omemo/manager';
import { currentCall } from '../platform/current-call';
import { errorText, Failure } from '../platform/failure';
import { wakePeerForCall } from '../session/push/gateway';
import { noteCallEvent } from './call-event';
import { pledgeFor, sdpFingerprint, shownFingerprint } from './certificate';
import { CallLine } from './line';
import { sendCallNotice, sendCallSignal, sendPropose, tellMyDevices } from './signals';
import type { CallControllerEvent, CallSession } from './types';
import { whenOnline } from './when-online';

const MIC_WAIT_MS = 30_000;
/** A microphone that is allowed opens sooner. */
const MIC_PROMPT_MS = 1_000;
const SILENT_THERE =
  'у собеседника ничего не зазвонило: он не в сети, не принял вас в контакты или не сверил отпечаток этого устройства';
const BROKEN_PLEDGE = 'Звонок прерван: между вами мог оказаться кто-то третий';
const MIC_PROMPT_NOTE = 'Разрешите микрофон: запрос рядом с адресной строкой или в окне системы';
const MIC_LOST_NOTE = 'Микрофон отключился, и вас не слышно. Подключите его или другой.';

const END_REASONS: Readonly<Record<string, string>> = {
  busy: 'он в другом звонке',
  'connectivity-error': 'связь пропала',
  'failed-application': 'сбой в его приложении',
};

interface CallOptions {
  session: CallSession;
  /** The device to talk with, or the person while nobody knows which it will be. */
  device: string;
  /** Writes into the report of this call. */
  log: LogStep;
  emit(event: CallControllerEvent): void;
}

/**
 * One call from its first sign to its end. All that it opens and waits for ends with `life`, so
 * nothing of it reaches into the next one.
 */
export class Call {
  session: CallSession;
  readonly log: LogStep;
  private device: string;
  private readonly life = new AbortController();
  private readonly timers = createTimers(this.life.signal);
  private readonly line: CallLine;
  /** The other side counts on this device. */
  private hasProceeded = false;
  /** The two have heard each other. */
  hasTalked = false;
  private hasOffer = false;
  /** What the device that has answered said of its certificate; older ones say nothing. */
  private pledge: string | undefined;

  constructor(private readonly options: CallOptions) {
    const { session, device, log, emit } = options;
    this.session = session;
    this.device = device;
    this.log = log;
    currentCall.begin(this.life.signal);
    this.line = new CallLine({
      sid: session.id,
      role: this.isOutgoing ? 'initiator' : 'responder',
      life: this.life.signal,
      log,
      onMicrophone: (isOpen) => {
        this.timers.stop('prompt');
        this.timers.stop('microphone');
        const note = isOpen ? undefined : MIC_LOST_NOTE;
        if (note !== this.session.note) this.update({ note });
      },
      onLocalStream: (stream) => emit({ type: 'local-stream', stream }),
      onRemoteStream: (stream) => emit({ type: 'remote-stream', stream }),
      onIceState: (iceState) => this.update({ iceState }),
      onConnected: () => {
        this.hasTalked = true;
        this.update({ state: 'active', error: undefined });
      },
      onInterrupted: () => this.update({ state: 'connecting' }),
      onOwnVideo: ({ isCameraOn, isScreenOn, track }) => {
        emit({ type: 'local-video', track });
        this.update({ isCameraOn, isScreenOn });
      },
      onRemoteVideo: (remoteVideo) => this.update({ remoteVideo }),
      onLost: (error) => this.fail(error),
    });
  }

  get isOver(): boolean {
    return this.life.signal.aborted;
  }

  /** Nobody has answered yet. */
  get isWaiting(): boolean {
    return this.session.state === 'proposing' || this.session.state === 'ringing';
  }

  /** Another device of the user may still take it. */
  get isOffered(): boolean {
    return !this.isOutgoing && !this.hasProceeded;
  }

  get isOutgoing(): boolean {
    return this.session.direction === 'outgoing';
  }

  get engine(): MediaEngine | undefined {
    return this.line.peer?.engine;
  }

  /**
   * Of both ends of the connection. null without one, and when somebody in the middle can have chosen
   * his certificate by those of the two.
   */
  async fingerprints(): Promise<{ local: string; remote: string } | null> {
    const { pc } = this.engine ?? {};
    const local = sdpFingerprint(pc?.localDescription?.sdp);
    const remote = pc && (await shownFingerprint(pc));
    if (!local || !remote) return null;
    const isPledged = !this.isOutgoing || this.pledge === (await pledgeFor(remote));
    return isPledged ? { local, remote } : null;
  }

  isWith(device: string): boolean {
    return device === this.device;
  }

  /** The camera, or the screen in its place. */
  get video(): OwnVideo {
    return this.line.own.video;
  }

  setMicOn(isOn: boolean): void {
    this.line.own.setMicOn(isOn);
    this.update({ isMuted: !isOn });
    if (isOn && this.session.note === MIC_LOST_NOTE) {
      this.line.own.openMicrophone().catch((error) => !this.isOver && showError(error));
    }
  }

  /** Lets it ring over there, and asks for the microphone meanwhile. */
  async place(noAnswerMs: number): Promise<void> {
    const { id, peerJid, media } = this.session;
    await this.attempt(async () => {
      // Whoever calls right after the start needs his keys first.
      await omemoManager.whenReady();
      if (this.isOver) return;
      const hints = [xml('request', { xmlns: NS.RECEIPTS }), xml('store', { xmlns: NS.HINTS })];
      await sendPropose(peerJid, id, media, hints);
      // The end may have overtaken it.
      if (this.isOver) return sendCallNotice(peerJid, 'retract', id);
      this.log('ok', 'приглашение отправлено (JMI propose), ждём ответа');
      void wakePeerForCall(peerJid, id, media);

      await this.prepare();
      if (!this.isWaiting) return;
      this.timers.start('answer', noAnswerMs, () => {
        const seconds = Math.round(noAnswerMs / 1000);
        if (this.session.state === 'proposing') this.log('warn', SILENT_THERE);
        this.log('warn', `не ответили за ${seconds} секунд – звонок отозван`);
        noteCallEvent(this.session, 'no-answer');
        void this.leave('Не ответили');
      });
    });
  }

  /** It does over there. */
  rings(): void {
    this.log('ok', 'у собеседника пошёл звонок (ringing)');
    this.update({ state: 'ringing' });
  }

  /** For a device that the call has woken, too late for the invitation. */
  async repeatInvitation(device: string): Promise<void> {
    await sendPropose(device, this.session.id, this.session.media);
  }

  /** Tells the caller that it rings here. */
  ring(noAnswerMs: number): void {
    void this.tellRinging();
    this.timers.start('answer', noAnswerMs, () => {
      this.log('warn', 'звонок не взяли – гасим');
      this.miss();
    });
  }

  /** The call may have woken this device, which needs its keys before it can say anything. */
  private async tellRinging(): Promise<void> {
    if (!(await omemoManager.whenReady()) || !this.isWaiting) return;
    await sendCallNotice(this.device, 'ringing', this.session.id);
  }

  /** Nobody took it on any device. */
  miss(): void {
    // First, because with its ring goes whatever told of this chat.
    this.end('ended', 'Пропущенный звонок');
    noteCallEvent(this.session, 'missed');
  }

  async answer(): Promise<void> {
    if (this.isOutgoing || this.session.state !== 'ringing') return;
    const { id } = this.session;
    this.connect();
    await this.attempt(async () => {
      // Over there it goes on ringing while a line that has just broken comes back.
      await whenOnline(this.life.signal);
      await omemoManager.whenReady();
      const { pledge } = await this.prepare();
      this.hasProceeded = true;
      void tellMyDevices('accept', id);
      await sendCallSignal(this.device, 'proceed', id, { certificate: pledge });
    });
  }

  async decline(): Promise<void> {
    const { id } = this.session;
    this.end('ended');
    await Promise.all([tellMyDevices('reject', id), sendCallNotice(this.device, 'reject', id)]);
  }

  /** Ends it on both sides; resolves once the other one knows. */
  async leave(error?: string): Promise<void> {
    const goodbye = this.sayGoodbye('success');
    this.end('ended', error);
    await goodbye;
  }

  /** Ends it here alone. */
  end(state: 'ended' | 'failed', error?: string): void {
    if (this.isOver) return;
    this.life.abort();
    this.update({ state, error, note: undefined });
  }

  /** A device over there has answered. */
  proceed(device: string, pledge: string | undefined): void {
    const { id } = this.session;
    if (!this.isOutgoing || device === this.device) return;
    if (!this.isWaiting) {
      // Two devices have answered at once, and this is the later one.
      void sendCallNotice(device, 'finish', id);
      return;
    }
    this.device = device;
    this.pledge = pledge;
    this.log('ok', `собеседник принял (proceed) с устройства ${device}`);
    this.connect();
    // His other devices stop ringing, also those that don't know this one yet.
    void sendCallNotice(this.session.peerJid, 'accept', id);
    void this.attempt(async () => {
      await this.line.initiate(device);
      this.log('ok', 'своё предложение медиа отправлено (session-initiate)');
    });
  }

  takeJingle(device: string, jingle: XmlElement): void {
    const { action = '' } = jingle.attrs;
    if (action === 'session-initiate') this.takeOffer(device, jingle);
    else if (!this.isWith(device)) return;
    else if (action === 'session-terminate') this.takeEnd(jingle);
    else if (action === 'session-accept') void this.attempt(() => this.takeAnswer(jingle));
    else {
      // What goes wrong with a change leaves the call as it was.
      this.line.peer?.take(jingle).catch((error) => {
        if (!this.isOver) this.log('warn', `сбой при обработке ${action}:`, `${error}`);
      });
    }
  }

  private takeOffer(device: string, jingle: XmlElement): void {
    if (this.isOutgoing || !this.hasProceeded || this.hasOffer) return;
    this.hasOffer = true;
    this.device = device;
    this.log('ok', 'получено предложение медиа от собеседника, отвечаем');
    void this.attempt(async () => {
      await this.line.answer(device, jingle);
      if (!this.isOver) await sendCallSignal(device, 'accept', this.session.id);
    });
  }

  private async takeAnswer(jingle: XmlElement): Promise<void> {
    await this.line.peer?.take(jingle);
    const shown = sdpFingerprint(this.engine?.pc.remoteDescription?.sdp);
    if (this.pledge === undefined || this.pledge === (await pledgeFor(shown ?? ''))) return;
    if (!this.isOver) this.fail(BROKEN_PLEDGE);
  }

  private takeEnd(jingle: XmlElement): void {
    const [condition] = jingle.getChild('reason')?.getChildElements() ?? [];
    const reason = condition?.getName() ?? 'unknown';
    this.log(reason === 'success' ? 'info' : 'error', `собеседник завершил сессию: ${reason}`);
    const isFailure = reason === 'connectivity-error' || reason === 'failed-application';
    const isPlain = reason === 'success' || reason === 'unknown';
    this.end(
      isFailure ? 'failed' : 'ended',
      isPlain ? undefined : `Собеседник завершил: ${ownValue(END_REASONS, reason) ?? reason}`,
    );
  }

  /** The microphone may need the user's permission, and he a word about that. */
  private async prepare() {
    this.timers.start('prompt', MIC_PROMPT_MS, () => this.update({ note: MIC_PROMPT_NOTE }));
    this.timers.start('microphone', MIC_WAIT_MS, () => {
      this.fail(errorText(new Failure('microphone_unanswered')));
    });
    return this.line.prepare();
  }

  private connect(): void {
    this.timers.stop('answer');
    this.update({ state: 'connecting' });
    this.line.expect();
  }

  private update(change: Partial<CallSession>): void {
    this.session = { ...this.session, ...change };
    this.options.emit({ type: 'state', session: this.session });
  }

  private async attempt(work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      // After the end whatever was still under way fails.
      if (this.isOver) return;
      // The two hear each other, so only the line to the server has broken.
      if (this.session.state === 'active') this.log('warn', errorText(error));
      else this.fail(errorText(error));
    }
  }

  private fail(error: string): void {
    this.log('error', error);
    void this.sayGoodbye('connectivity-error');
    this.end('failed', error);
  }

  private async sayGoodbye(reason: 'success' | 'connectivity-error'): Promise<void> {
    if (this.isOver) return;
    const { session, device } = this;
    const { id, peerJid } = session;
    if (this.isOutgoing && this.isWaiting) return sendCallNotice(peerJid, 'retract', id);
    if (this.isOffered) return;
    const terminated = this.line.peer?.sayGoodbye(reason);
    // The first one decides what is shown over there.
    if (reason !== 'success') await terminated;
    await Promise.all([terminated, sendCallNotice(device, 'finish', id)]);
  }
}
