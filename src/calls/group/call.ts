import { findContact } from '../../chats/contact-list';
import { liveRoom } from '../../chats/live-rooms';
import type { XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { showError } from '../../kit/toast';
import { sendTerminate } from '../../media/jingle/send';
import { OwnSide } from '../../media/own/side';
import type { OwnVideo } from '../../media/own/video';
import { reportServers } from '../../media/peer/connection-report';
import { shareIceServers } from '../../media/peer/ice-servers';
import type { LogStep } from '../../media/peer/report';
import { createTimers } from '../../media/peer/timers';
import { returnToRoom } from '../../messaging/rooms/autojoin';
import { giveBackDeviceNick, takeDeviceNick } from '../../messaging/rooms/device-nick';
import { isMucSendReady, useRoomStandings } from '../../messaging/rooms/standing';
import { currentCall } from '../../platform/current-call';
import { errorText, Failure } from '../../platform/failure';
import { useSettings } from '../../platform/settings';
import { kickReconnect } from '../../session/connection';
import { sessionGuard } from '../../session/guard';
import { startCallAudio, stopCallAudio } from '../audio/call-audio';
import { cabinPeople, callHasRoomFor, MAX_CALL_PARTICIPANTS, setCabinSelf } from './cabin-state';
import { cameraSizeFor } from './camera-size';
import { Member } from './member';
import { type CallPresence, markCallRoom, onMujiPresence, sendRoomPresence } from './presence';

const PREPARING_LIMIT_MS = 1_500;
const PREPARING_LOOK_MS = 250;
/** So long people talk on while the line to the server is gone. */
const RECONNECT_GRACE_MS = 60_000;
const SERVER_RETRY_MS = 2_000;
/** The others see the end by the goodbye, or a little later by the room's word. */
const GOODBYE_LIMIT_MS = 1_500;
/** Each call costs the line some KB, and whoever comes and goes all the time would fill it. */
const CALLS_AT_ONCE = 5;
const CALLS_WINDOW_MS = 30_000;

const DROPPED = 'Связь пропала больше минуты – вы вышли из голоса';
const NOT_LET_IN = 'Не удалось вернуться в комнату – вы вышли из голоса';

interface GroupCallOptions {
  room: BareJid;
  /** Without a microphone, until the user turns it on. */
  isListenOnly?: boolean;
  isMuted?: boolean;
  log: LogStep;
  /** Enters the room again after a new line to the server. */
  rejoin?(): Promise<unknown>;
  onChange(): void;
  /** It has ended by itself; the words are for the user. */
  onDropped(notice: string): void;
}

/**
 * The user's part in the call of a room: one microphone, and a connection to each other device in it.
 * All of it ends with `life`.
 */
export class GroupCall {
  /** The name of this device in the room; empty until it has one. */
  nick = '';
  /** The others see this device in the call. */
  isJoined = false;
  /** Without a line to the server: people go on talking, but nobody can be told anything. */
  isOffline = false;
  /** A call between two has the microphone, and the camera. */
  isHeld = false;
  stream: MediaStream | null = null;
  readonly members = new Map<string, Member>();
  /** When each person has come into the call last. */
  private readonly meetings = new Map<BareJid | null, readonly number[]>();
  private readonly life = new AbortController();
  private readonly timers = createTimers(this.life.signal);
  private readonly own: OwnSide;
  private isMicWanted: boolean;
  private hasMicrophone = false;
  private hasTakenNick = false;
  private cameraSize = cameraSizeFor(0);
  private readonly iceServers = shareIceServers();

  constructor(private readonly options: GroupCallOptions) {
    const { isListenOnly = false, isMuted = false, log } = options;
    const { signal } = this.life;
    this.isMicWanted = !isListenOnly && !isMuted;
    currentCall.begin(signal);
    this.own = new OwnSide({
      life: signal,
      log,
      sendSound: (track) => this.toAll((member) => member.sendSound(track)),
      sendVideo: () => this.toAll((member) => member.sendPicture()),
      cameraSize: () => this.cameraSize.camera,
      onMicrophone: (isOpen) => {
        this.hasMicrophone = isOpen;
        if (!isOpen) log('error', 'Микрофон пропал и не открылся снова');
        this.noteDevices();
      },
      onStream: (stream) => {
        this.stream = stream;
      },
      onVideo: () => this.noteDevices(),
    });
  }

  get room(): BareJid {
    return this.options.room;
  }

  get isOver(): boolean {
    return this.life.signal.aborted;
  }

  get isMicOn(): boolean {
    return this.isMicWanted && this.hasMicrophone && !this.isHeld;
  }

  /** The camera that the others see. */
  get video(): OwnVideo {
    return this.own.video;
  }

  /** Fails when it can't be entered; also when it has ended meanwhile. */
  async enter(): Promise<void> {
    const { room, isListenOnly, log, onChange } = this.options;
    const { signal } = this.life;
    this.requireRoom();
    // All that takes time begins at once.
    this.hasTakenNick = true;
    const [nick] = await Promise.all([
      takeDeviceNick(room),
      this.iceServers().then((servers) => reportServers(servers, log)),
      isListenOnly ? undefined : this.openMicrophone(),
    ]);
    signal.throwIfAborted();
    this.nick = nick;
    log('info', `я ${nick}`);
    void startCallAudio('room');
    signal.addEventListener('abort', () => {
      void stopCallAudio('room');
      setCabinSelf({ mic: null, cam: false });
    });
    this.noteDevices();

    markCallRoom(room, 'preparing');
    await sendRoomPresence(room);
    log('info', 'preparing: готовим медиа');
    await this.othersReady();
    signal.throwIfAborted();
    this.requireRoom();
    markCallRoom(room, 'joined');
    await sendRoomPresence(room);
    signal.throwIfAborted();
    this.isJoined = true;
    this.follow();
    const present = this.othersIn('joined');
    log('ok', `вошли в звонок, готовых пиров: ${present.length}`);
    for (const other of present) this.meet(other);
    onChange();
  }

  setMicOn(isOn: boolean): void {
    this.isMicWanted = isOn;
    this.options.log('info', isOn ? 'микрофон вкл' : 'микрофон выкл');
    this.tuneMicrophone();
  }

  /** While the user talks with one person, the room hears and sees nothing of it. */
  hold(isHeld: boolean): void {
    if (isHeld === this.isHeld) return;
    this.isHeld = isHeld;
    const text = isHeld ? 'личный звонок: микрофон группы выключен' : 'личный звонок окончен';
    this.options.log('info', text);
    this.tuneMicrophone();
    this.video.holdCamera(isHeld).catch(showError);
  }

  /** Takes what the device behind a nick says of a connection. */
  takeJingle(nick: string, jingle: XmlElement): boolean {
    const { action, sid = '' } = jingle.attrs;
    if (action !== 'session-initiate') return this.members.get(nick)?.take(sid, jingle) ?? false;
    // Only somebody whom all see in the call may listen.
    const isThere = liveRoom(this.room).callers.get(nick) === 'joined';
    // Whoever was given up here may still find a way.
    const isGivenUp = this.members.get(nick)?.state === 'failed';
    if (!this.isJoined || !(isThere || isGivenUp)) return false;
    const member = this.memberOf(nick);
    if (member) member.takeOffer(sid, jingle);
    else void sendTerminate(`${this.room}/${nick}`, sid, 'busy');
    return true;
  }

  /** The user has agreed to somebody in the room, or to a device. */
  noteTrust(): void {
    for (const member of this.members.values()) member.noteTrust();
  }

  /** The room has put this device out, or is gone; a line that breaks looks the same at first. */
  noteOutside(): void {
    if (!this.isJoined) return;
    this.wait('комната закрылась');
    this.timers.start('return', SERVER_RETRY_MS, () => this.noteLine(isOnline()));
  }

  /** Ends it at once; resolves when the others know, or the line is too slow to wait for. */
  async leave(): Promise<void> {
    if (this.isOver) return;
    const goodbye = this.toAll((member) => member.leave('success'));
    this.life.abort();
    this.members.clear();
    markCallRoom(this.room, null);
    useSession.getState().setMucCallState(this.room, this.nick, false, false);
    await Promise.race([goodbye, sleep(GOODBYE_LIMIT_MS)]);
    // By this the room hears that the device is in the call no more.
    if (!this.hasTakenNick) return;
    await Promise.race([giveBackDeviceNick(this.room), sleep(GOODBYE_LIMIT_MS)]);
  }

  private async openMicrophone(): Promise<void> {
    await this.own.openMicrophone();
    this.tuneMicrophone();
  }

  private tuneMicrophone(): void {
    const isHeard = this.isMicWanted && !this.isHeld;
    this.own.setMicOn(isHeard);
    this.noteDevices();
    if (!isHeard || this.hasMicrophone) return;
    // None was wanted until now, or it has been unplugged.
    this.openMicrophone().catch((error) => {
      if (this.isOver) return;
      this.isMicWanted = false;
      this.options.log('error', 'Не удалось включить микрофон', errorText(error));
      showError(error);
      this.options.onChange();
    });
  }

  /** The others see who can't be heard, and who can be seen. */
  private noteDevices(): void {
    const isNews = setCabinSelf({ mic: this.isMicOn, cam: this.video.isCameraOn });
    if (isNews) this.tellRoom();
    this.options.onChange();
  }

  private tellRoom(): void {
    // Whoever comes back into the room says it with that.
    if (!this.isJoined || this.isOffline) return;
    sendRoomPresence(this.room).catch((error) => {
      this.options.log('warn', 'комната не узнала о перемене', errorText(error));
    });
  }

  private requireRoom(): void {
    const { callers } = liveRoom(this.room);
    if (!callHasRoomFor(callers.keys(), this.nick)) throw new Failure('group_call_full');
  }

  /** Whoever opens his microphone at this moment is soon there, and then all know who calls whom. */
  private async othersReady(): Promise<void> {
    const limit = performance.now() + PREPARING_LIMIT_MS;
    while (this.othersIn('preparing').length > 0 && performance.now() < limit) {
      await sleep(PREPARING_LOOK_MS);
    }
  }

  private othersIn(state: 'preparing' | 'joined'): string[] {
    return [...liveRoom(this.room).callers].flatMap(([nick, now]) =>
      now === state && nick !== this.nick ? [nick] : [],
    );
  }

  private follow(): void {
    const { signal } = this.life;
    const stops = [
      onMujiPresence((room, nick, said) => {
        if (room === this.room) this.notePresence(nick, said);
      }),
      useSession.subscribe(({ conn, contacts }, before) => {
        if (conn !== before.conn) this.noteLine(conn === 'online');
        if (contacts !== before.contacts) this.dropRemoved();
      }),
      useSettings.subscribe(({ cabinHideVideo, omemoDeviceTrust }, before) => {
        if (cabinHideVideo !== before.cabinHideVideo) this.tellRoom();
        if (omemoDeviceTrust === before.omemoDeviceTrust) return;
        for (const member of this.members.values()) member.noteRefusals();
      }),
      useRoomStandings.subscribe(() => this.dropRemoved()),
    ];
    signal.addEventListener('abort', () => {
      for (const stop of stops) stop();
    });
  }

  private notePresence(nick: string, said: CallPresence): void {
    const { isSelf, inCall, preparing, hasLeft, person } = said;
    if (isSelf) {
      // While the line was gone somebody else may have taken the name of before.
      if (inCall) this.nick = nick;
      return;
    }
    // Somebody else has taken the name of a device that has just vanished.
    if (inCall && person && person !== (this.members.get(nick)?.person ?? person)) this.drop(nick);
    const member = this.members.get(nick);
    if (!inCall) member?.noteAbsent(hasLeft);
    else if (preparing) return;
    else if (!member) this.meet(nick, person);
    // Whoever has only done that was here all the time.
    else if (this.readDevice(member) && !member.isAway) this.options.onChange();
    else member.noteSeen();
  }

  /** Nobody waits for somebody who was taken out of the room while he didn't show there. */
  private dropRemoved(): void {
    if (this.isOffline || !isMucSendReady(this.room)) return;
    const { contacts } = useSession.getState();
    const people = findContact(contacts, this.room)?.mucMembers ?? [];
    for (const { nick, person, isAway } of [...this.members.values()]) {
      if (isAway && person && !people.some(({ jid }) => jid === person)) this.drop(nick);
    }
  }

  /** Takes what somebody's device says of itself; true when he has switched something there. */
  private readDevice(member: Member): boolean {
    const said = cabinPeople(this.room).get(member.nick);
    if (!said) return false;
    const { isMuted, isCameraOn, isWatching } = member;
    member.platform = said.plat;
    member.isMuted = said.mic === false;
    member.isCameraOn = said.cam;
    member.isWatching = !said.refusesVideo;
    const wantsOther = member.isWatching !== isWatching;
    if (wantsOther) void member.sendPicture();
    return wantsOther || member.isMuted !== isMuted || member.isCameraOn !== isCameraOn;
  }

  private meet(nick: string, person?: BareJid | null): void {
    if (this.members.has(nick)) return;
    const member = this.memberOf(nick, person);
    if (!member) return;
    const since = performance.now() - CALLS_WINDOW_MS;
    const recent = (this.meetings.get(member.person) ?? []).filter((at) => at > since);
    this.meetings.set(member.person, [...recent, performance.now()].slice(-CALLS_AT_ONCE));
    member.meet(recent.length >= CALLS_AT_ONCE);
  }

  private drop(nick: string): void {
    this.options.log('info', `ушёл ${nick}`);
    void this.members.get(nick)?.leave('connectivity-error');
    this.members.delete(nick);
    this.fitPictures();
    this.options.onChange();
  }

  private memberOf(
    nick: string,
    person = liveRoom(this.room).occupants.get(nick) ?? null,
  ): Member | undefined {
    const known = this.members.get(nick);
    if (known || this.members.size >= MAX_CALL_PARTICIPANTS - 1) return known;
    const { log, onChange } = this.options;
    const member = new Member({
      ...{ room: this.room, nick, person, onChange },
      leads: this.nick > nick,
      log: (level, text, data) => log(level, `${nick}: ${text}`, data),
      sound: () => this.own.soundTrack,
      picture: () => this.own.video.track,
      limits: ({ kind }) => (kind === 'audio' ? { priority: 'high' } : this.cameraSize.limits),
      iceServers: this.iceServers,
      isOffline: () => this.isOffline,
      // Only the room's word takes him off the list: some hang up to call with another microphone.
      onGone: () => this.drop(nick),
      onReach: (isReached) => {
        if (!this.isOffline) this.count(nick, isReached);
      },
    });
    this.members.set(nick, member);
    this.readDevice(member);
    this.fitPictures();
    onChange();
    return member;
  }

  /** Each of the others gets a picture of his own, so the more they are, the smaller it is. */
  private fitPictures(): void {
    const size = cameraSizeFor(this.members.size);
    if (size === this.cameraSize) return;
    this.cameraSize = size;
    void this.own.video.fitCamera().then(() => this.toAll((member) => member.sendPicture()));
  }

  /** Until he says something else of himself. */
  private count(nick: string, isInCall: boolean): void {
    useSession.getState().setMucCallState(this.room, nick, isInCall, false);
  }

  private noteLine(isOnline: boolean): void {
    if (!isOnline) this.wait('связь с сервером пропала');
    else if (this.isOffline) void this.resume();
  }

  private wait(why: string): void {
    if (this.timers.isRunning('drop')) return;
    this.isOffline = true;
    this.options.log('warn', `${why} – держим голос`);
    this.timers.start('drop', RECONNECT_GRACE_MS, () => this.options.onDropped(DROPPED));
    this.hurry();
    this.options.onChange();
  }

  /** By itself the line is tried ever more rarely, and here people wait for it. */
  private hurry(): void {
    this.timers.start('hurry', SERVER_RETRY_MS, () => {
      if (!this.isOffline) return;
      if (!isOnline()) kickReconnect('call');
      this.hurry();
    });
  }

  private async resume(): Promise<void> {
    const { log, rejoin = () => returnToRoom(this.room), onChange, onDropped } = this.options;
    const guard = sessionGuard();
    // On a slow line the way back takes a while, too.
    this.timers.stop('drop');
    log('info', 'связь вернулась – возвращаемся в комнату');
    const isIn = await rejoin().then(
      (answer) => answer !== false,
      () => false,
    );
    // Another break has its own end.
    if (this.isOver || !this.isOffline || !isOnline() || !guard.current()) return;
    if (!isIn) {
      onDropped(NOT_LET_IN);
      return;
    }
    this.isOffline = false;
    log('ok', 'снова в комнате');
    const present = new Set(this.othersIn('joined'));
    for (const member of this.members.values()) {
      if (present.has(member.nick)) void member.resume();
      else member.noteAbsent(false);
    }
    this.dropRemoved();
    for (const nick of present) this.meet(nick);
    onChange();
  }

  private async toAll(tell: (member: Member) => Promise<unknown>): Promise<void> {
    await Promise.allSettled([...this.members.values()].map(tell));
  }
}

function isOnline(): boolean {
  return useSession.getState().conn === 'online';
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
