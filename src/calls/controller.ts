import { findContact, isOwnPerson } from '../chats/contact-list';
import { devicesOf } from '../chats/live-rooms';
import { NS, newStanzaId, type XmlElement } from '../chats/stanza';
import { useSession } from '../chats/store';
import { type BareJid, bareJid, jidResource } from '../common/jid';
import { sendTerminate } from '../media/jingle/send';
import type { OwnVideo } from '../media/own/video';
import type { CallStats } from '../media/peer/call-stats';
import { sampleStats } from '../media/peer/heartbeat';
import { type LogStep, startCallReport } from '../media/peer/report';
import { omemoManager } from '../omemo/manager';
import { canCall, requireCalls } from '../platform/can-call';
import { detectPlatform } from '../platform/detect';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { getLocalJid, requireXmpp } from '../session/runtime';
import { Call } from './call';
import { createLateCalls } from './late-calls';
import { sendCallNotice, tellMyDevices } from './signals';
import type { CallControllerEvent, CallMedia, CallSession } from './types';

const OUTGOING_NO_ANSWER_MS = 25_000;
/** Browsers and phones have to be woken first. */
const OUTGOING_NO_ANSWER_SLOW_MS = 45_000;
const INCOMING_NO_ANSWER_MS = 30_000;
const INCOMING_NO_ANSWER_WEB_MS = 55_000;
/** So long a caller waits at most, the question for his microphone included. */
export const INVITATION_LIFE_MS = 75_000;
/** Beyond the time in which a call should have been answered. */
const STALE_RINGING_EXTRA_MS = 20_000;
const REPEAT_GAP_MS = 3_000;
/** Whoever rings again sooner keeps nobody else out. */
const PATIENCE_MS = 60_000;
/** What is only said by somebody for whom the call goes on. */
const SIGNS_OF_LIFE = ['session-initiate', 'session-accept', 'transport-replace'];
/** The end of account or program doesn't wait for a slow line. */
const GOODBYE_LIMIT_MS = 1_500;

const BY_HIS_WORD = ' – со слов собеседника';

const NOBODY = { peerJid: '', endedAt: 0 };

type Listener = (event: CallControllerEvent) => void;

/** The calls of this device: one at a time. */
class CallController {
  private call: Call | null = null;
  private isMinimized = false;
  private repeatedAt = 0;
  private lastUnanswered = NOBODY;
  private readonly lateCalls = createLateCalls();
  private readonly listeners = new Set<Listener>();

  /** Tells of everything that a screen shows; gives the end of that. */
  on(listener: Listener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Also a failed call, until it is closed. */
  get current(): CallSession | null {
    return this.call?.session ?? null;
  }

  /** No other call can begin. */
  get isBusy(): boolean {
    return this.call !== null && !this.call.isOver;
  }

  get minimized(): boolean {
    return this.isMinimized;
  }

  /** How the connection fares now; null without one. */
  peekStats(): Promise<CallStats | null> {
    return sampleStats(this.call?.engine);
  }

  /** Of both ends of the connection, once a code made of them proves something. */
  async dtlsFingerprints(): Promise<{ local: string; remote: string } | null> {
    return (await this.call?.fingerprints()) ?? null;
  }

  setMinimized(isMinimized: boolean): void {
    this.isMinimized = isMinimized;
    this.emit({ type: 'ui', minimized: isMinimized });
  }

  setMicOn(isOn: boolean): void {
    this.call?.setMicOn(isOn);
  }

  /** What this side shows; null while there is nothing, and nobody would see it. */
  get video(): OwnVideo | null {
    const { session, video } = this.call ?? {};
    return video && (session?.state === 'active' || video.track) ? video : null;
  }

  /** Fails when no call can begin; what happens to it later is in its record. */
  async startOutgoing(peer: string, media: readonly CallMedia[]): Promise<void> {
    requireCalls();
    requireXmpp();
    if (this.isBusy) throw new Failure('call_running');
    const peerJid = bareJid(peer);
    const devices = devicesOf(peerJid);
    const kind = media.includes('video') ? 'видеозвонок' : 'звонок';
    const log = startCallReport(`Исходящий ${kind} → ${peerJid}`);
    log('info', 'ресурсы собеседника:', devices);
    const session = newSession(newStanzaId('call'), peerJid, 'outgoing', media);
    await this.begin(session, peerJid, log).place(outgoingNoAnswerMs(devices));
  }

  async acceptIncoming(): Promise<void> {
    const { call } = this;
    if (!call) return;
    await call.answer();
    // Elsewhere it goes on ringing.
    const { id, peerJid, state } = call.session;
    if (state === 'failed' && call.isOffered) this.lateCalls.add(id, peerJid);
  }

  async rejectIncoming(): Promise<void> {
    if (this.call?.isWaiting && !this.call.isOutgoing) await this.call.decline();
  }

  /** What the user does; a failed call is closed by it. Resolves once the other side knows. */
  async hangup(): Promise<void> {
    const { call } = this;
    if (!call) return;
    if (call.isOver) this.close(call);
    else if (call.isOffered) await call.decline();
    else await call.leave();
  }

  /** The account or the program goes. What rings here may go on ringing elsewhere. */
  async abandon(): Promise<void> {
    const { call } = this;
    if (call?.isOffered) call.end('ended');
    else await Promise.race([this.hangup(), sleep(GOODBYE_LIMIT_MS)]);
  }

  /** Timers stand still while a device sleeps, and nobody has waited for it. */
  dropStaleRinging(): void {
    const { call } = this;
    if (!call?.isWaiting) return;
    const { peerJid, startedAt } = call.session;
    const limitMs = call.isOutgoing ? outgoingNoAnswerMs(devicesOf(peerJid)) : incomingNoAnswerMs();
    if (Date.now() - startedAt <= limitMs + STALE_RINGING_EXTRA_MS) return;
    call.log('warn', 'звонок отменён: никто не ответил');
    if (call.isOutgoing) {
      void call.leave('Не ответили');
      return;
    }
    this.lateCalls.add(call.session.id, peerJid);
    call.end('ended', 'Пропущенный звонок');
  }

  /** Obeys what was sealed about a call, how long ago, and whether that was heard before. */
  readonly handleMessage = (
    message: XmlElement,
    ageMs: number,
    _deviceId?: number,
    isRepeated = false,
  ): void => {
    const [element] = message.getChildElements();
    if (element) this.obey(message, element, ageMs, isRepeated);
  };

  /** Takes what belongs to a call between two people. */
  readonly handleIq = (iq: XmlElement): boolean => {
    const jingle = iq.getChild('jingle', NS.JINGLE);
    const { from = '' } = iq.attrs;
    const { action, sid = '' } = jingle?.attrs ?? {};
    if (!jingle || !action) return false;
    const { call } = this;
    const sender = bareJid(from);
    const isOfCall = call?.session.id === sid && !call.isOver && call.session.peerJid === sender;
    // Strangers get no answer.
    if (!isOfCall && !isFriend(sender)) return false;
    if (isOfCall) {
      call.log('info', `← ${action}`, { sid, from });
      call.takeJingle(from, jingle);
    } else if (SIGNS_OF_LIFE.includes(action)) {
      // The line may have been down when it was hung up here.
      void sendTerminate(from, sid, this.isBusy ? 'busy' : 'success');
    }
    return true;
  };

  private obey(message: XmlElement, element: XmlElement, age: number, isRepeated: boolean): void {
    const { from = '', to = '' } = message.attrs;
    const { id = '' } = element.attrs;
    const signal = element.getName();
    const sender = bareJid(from);
    const ownJid = getLocalJid() ?? '';
    const own = bareJid(ownJid);
    // The server shows each device also what was said to another one.
    const isForAnother = jidResource(to) !== '' && jidResource(to) !== jidResource(ownJid);
    if (!id || isForAnother) return;
    if (signal === 'propose') {
      if (sender === own || !isFriend(sender)) return;
      const mayRing = age < INVITATION_LIFE_MS && canCall();
      if (mayRing && !isRepeated) this.takePropose(from, id, element);
      else this.lateCalls.add(id, sender, age);
      if (mayRing && isRepeated) void askWhetherItRings(from, id);
      return;
    }
    const { call } = this;
    if (!call || call.isOver || call.session.id !== id) {
      this.lateCalls.settle(id, sender, signal);
      // As in `handleIq`: nobody is there any more. Strangers learn nothing of this device.
      if (signal === 'proceed' && isFriend(sender)) void sendCallNotice(from, 'finish', id);
      return;
    }
    // The caller passes on what devices of the user that don't know each other can't say.
    const isPassedOn = !call.isOutgoing && (signal === 'accept' || signal === 'reject');
    if (sender === own) this.obeyOwnDevice(call, signal);
    else if (sender !== call.session.peerJid) return;
    else if (isPassedOn) this.obeyOwnDevice(call, signal, BY_HIS_WORD);
    else this.obeyPeer(call, element, from);
  }

  /** Another device of the user has answered or declined; the caller could say so without any. */
  private obeyOwnDevice(call: Call, signal: string, source = ''): void {
    if (!call.isOffered) return;
    if (signal === 'accept') {
      call.log('ok', `трубку взяли на другом вашем устройстве${source}`);
      call.end('ended', `Ответили на другом устройстве${source}`);
      if (!source) this.lastUnanswered = NOBODY;
    }
    if (signal === 'reject') {
      call.log('warn', `звонок отклонили на другом вашем устройстве${source}`);
      call.end('ended', `Отклонили на другом устройстве${source}`);
    }
  }

  private obeyPeer(call: Call, element: XmlElement, device: string): void {
    const signal = element.getName();
    const isUnanswered = call.isOutgoing && call.isWaiting;
    switch (signal) {
      case 'request':
        if (!isUnanswered || Date.now() - this.repeatedAt < REPEAT_GAP_MS) return;
        this.repeatedAt = Date.now();
        call.repeatInvitation(device).catch((error) => {
          appLog.warn('call', 'invitation not repeated', error);
        });
        return;
      case 'ringing':
        if (isUnanswered) call.rings();
        return;
      case 'proceed':
        call.proceed(device, element.attrs.certificate);
        return;
      case 'busy':
        if (!isUnanswered) return;
        call.log('warn', 'собеседник занят другим звонком');
        // His other devices ring.
        void sendCallNotice(call.session.peerJid, 'retract', call.session.id);
        call.end('failed', 'Собеседник сейчас в другом звонке');
        return;
      case 'reject':
        // Too late, when another of his devices has answered.
        if (!call.isWaiting && !call.isWith(device)) return;
        if (isUnanswered) void sendCallNotice(call.session.peerJid, 'reject', call.session.id);
        call.log('warn', 'собеседник отклонил звонок');
        call.end('ended', 'Собеседник не принял звонок');
        return;
      case 'retract':
        call.log('warn', 'звонок отозван');
        if (call.isWaiting && !call.isOutgoing) call.miss();
        else call.end('ended');
        return;
      case 'finish':
        // Another device may have answered too late, and its user has hung up there.
        if (!call.isWaiting && call.isWith(device)) call.end('ended');
        return;
    }
  }

  private takePropose(device: string, id: string, propose: XmlElement): void {
    const peerJid = bareJid(device);
    const { call } = this;
    if (call?.session.id === id) {
      if (call.session.state === 'ringing') void sendCallNotice(device, 'ringing', id);
      return;
    }
    const going = this.isBusy ? call : null;
    const isMutual =
      going?.isOutgoing === true && going.isWaiting && going.session.peerJid === peerJid;
    if (going && isMutual) {
      // Both call each other: the lower id stands, and nobody's other devices ring for the other.
      if (going.session.id < id) {
        void tellMyDevices('accept', id);
        return;
      }
      going.end('ended');
      // Those of his devices that he can't tell himself stop ringing, too.
      void sendCallNotice(peerJid, 'accept', going.session.id);
    } else if (going && isOverThere(going, device)) {
      void going.leave();
    } else if (going && this.hasRungEnough(going) && going.session.peerJid !== peerJid) {
      this.lateCalls.add(going.session.id, going.session.peerJid);
      // He isn't told: a device that was off before still rings for him, and may turn away the other.
      going.end('ended');
    } else if (going) {
      void sendCallNotice(device, 'busy', id);
      this.lateCalls.add(id, peerJid);
      return;
    }
    const log = startCallReport(`Входящий звонок от ${device}`);
    const media = readMedia(propose);
    log('info', 'медиа в приглашении:', media);
    const incoming = this.begin(newSession(id, peerJid, 'incoming', media), device, log);
    incoming.ring(incomingNoAnswerMs());
    if (isMutual) void incoming.answer();
  }

  /** Nobody has answered him, and he rings again at once: that keeps no others out. */
  private hasRungEnough({ isOutgoing, isWaiting, session }: Call): boolean {
    const { peerJid, endedAt } = this.lastUnanswered;
    const isAgain = peerJid === session.peerJid && session.startedAt - endedAt < PATIENCE_MS;
    return !isOutgoing && isWaiting && isAgain;
  }

  private begin(session: CallSession, device: string, log: LogStep): Call {
    const call: Call = new Call({
      session,
      device,
      log,
      emit: (event) => {
        if (this.call !== call) return;
        this.emit(event);
        if (event.type === 'state' && event.session.state === 'ended') this.close(call);
      },
    });
    this.call = call;
    this.emit({ type: 'state', session });
    return call;
  }

  private close(call: Call): void {
    if (this.call !== call) return;
    this.call = null;
    const { peerJid } = call.session;
    if (call.isOffered) this.lastUnanswered = { peerJid, endedAt: Date.now() };
    else if (!call.isOutgoing) this.lastUnanswered = NOBODY;
    if (call.session.state === 'failed') {
      this.emit({ type: 'state', session: { ...call.session, state: 'ended' } });
    }
    if (this.isMinimized) this.setMinimized(false);
  }

  private emit(event: CallControllerEvent): void {
    for (const listener of this.listeners) listener(event);
  }
}

export const callController = new CallController();

/** Nobody calls whom he hears: his program has ended, or he tries again from another device. */
function isOverThere(call: Call, caller: string): boolean {
  const { peerJid, state } = call.session;
  if (!call.hasTalked || peerJid !== bareJid(caller)) return false;
  return state === 'connecting' || call.isWith(caller);
}

/** It rang here before the program ended. Only the caller knows whether he still waits. */
async function askWhetherItRings(caller: string, id: string): Promise<void> {
  if (await omemoManager.whenReady()) await sendCallNotice(caller, 'request', id);
}

function newSession(
  id: string,
  peerJid: BareJid,
  direction: CallSession['direction'],
  media: readonly CallMedia[],
): CallSession {
  const state = direction === 'outgoing' ? 'proposing' : 'ringing';
  return { id, peerJid, direction, media, state, startedAt: Date.now() };
}

/** Only people whom the user has asked to be contacts can make this device ring. */
export function isFriend(jid: BareJid): boolean {
  return isOwnPerson(findContact(useSession.getState().contacts, jid));
}

function readMedia(propose: XmlElement): CallMedia[] {
  const kinds = propose
    .getChildren('description', NS.JINGLE_RTP)
    .map(({ attrs }) => attrs.media)
    .filter((kind) => kind === 'audio' || kind === 'video');
  return kinds.length > 0 ? [...new Set(kinds)] : ['audio'];
}

function outgoingNoAnswerMs(devices: readonly string[]): number {
  const isSlow = devices.length === 0 || devices.some((jid) => jidResource(jid).includes('.web.'));
  return isSlow ? OUTGOING_NO_ANSWER_SLOW_MS : OUTGOING_NO_ANSWER_MS;
}

function incomingNoAnswerMs(): number {
  return detectPlatform() === 'web' ? INCOMING_NO_ANSWER_WEB_MS : INCOMING_NO_ANSWER_MS;
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
