import { create } from 'zustand';
import { playHangupSound } from '../../alerts/sounds';
import { isInRoom, isOccupant } from '../../chats/live-rooms';
import { NS, type XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { sendTerminate } from '../../media/jingle/send';
import { startCallReport } from '../../media/peer/report';
import { onMucDestroyed, onMucSelfGone } from '../../messaging/rooms/events';
import { mustWaitForRoom } from '../../messaging/rooms/readers';
import { absenceFrom } from '../../messaging/rooms/standing';
import { sendChatMessage } from '../../messaging/sending/send';
import { hasNoDevices } from '../../omemo/devices-to-check';
import { ROOM_RECIPIENTS_EVENT } from '../../omemo/room-recipients';
import { requireCalls } from '../../platform/can-call';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { requireXmpp } from '../../session/runtime';
import { callController } from '../controller';
import { isInPrivateCall } from '../loudness';
import type { CabinPresence } from './cabin-state';
import { GroupCall } from './call';
import { createLevels, type SpeakingLevels } from './levels';
import { MUJI_NS, markCallRoom, sendRoomPresence } from './presence';

const ANNOUNCEMENT = 'Начался групповой звонок. Нажмите «Войти в звонок» в шапке этого чата.';
const AWAITED = 'Сообщения ждут, пока все участники хоть раз войдут в приложение.';
const ONE_IS_BLIND = 'Один человек на старой версии – камеру он не увидит';
const SOME_ARE_BLIND = 'Часть людей на старой версии – камеру они не увидят';
const AFTER_PRIVATE_CALL = 'Камера каюты включится, когда закончится личный звонок';
/** Later it would be untrue. */
const NOW = { queue: false };

export interface RoomCallPeer {
  /** The name of a device in the room; one person may be there with several. */
  readonly nick: string;
  readonly person: BareJid | null;
  /** What his device is, as long as it has ever said so. */
  readonly platform: CabinPresence['plat'];
  /** By its own word. */
  readonly isCameraOn?: boolean;
  readonly state: 'connecting' | 'active' | 'failed';
  readonly error?: string;
  readonly isMuted: boolean;
  /** Neither heard nor seen in the room any more, but perhaps about to return. */
  readonly isLost: boolean;
  readonly stream: MediaStream | null;
}

export interface RoomCallSnapshot {
  readonly room: BareJid;
  readonly myNick: string;
  readonly micOn: boolean;
  /** What the others see of the user. */
  readonly ownPicture: MediaStreamTrack | null;
  /** A call between two has the microphone. */
  readonly isHeld: boolean;
  /** The line to the server is gone; people talk on. */
  readonly isOffline: boolean;
  /** In the order of their nicks. */
  readonly peers: readonly RoomCallPeer[];
}

export interface JoinCallOptions {
  /** Says nothing in the chat, though nobody else is in the call. */
  silent?: boolean;
  listenOnly?: boolean;
  startMuted?: boolean;
  /** Enters the room again after a new line to the server; false when it isn't let in. */
  rejoinMuc?(): Promise<unknown>;
}

interface RoomCallView {
  /** The room that is being entered. */
  joiningRoom: BareJid | null;
  call: RoomCallSnapshot | null;
}

const NOTHING: RoomCallView = { joiningRoom: null, call: null };

/** What screens show of the call in a room. */
export const useRoomCall = create<RoomCallView>()(() => NOTHING);

/** The calls of rooms: this device is in one at a time. */
class RoomCallManager {
  private call: GroupCall | null = null;
  private readLevels: () => SpeakingLevels = () => ({ local: null, remote: new Map() });
  private leaving = Promise.resolve();
  /** Nobody has been told of it who isn't in it. */
  private isUnannounced = false;
  private stopFollowing = () => {};

  get activeRoom(): BareJid | null {
    return this.call?.isJoined ? this.call.room : null;
  }

  get joiningRoom(): BareJid | null {
    return useRoomCall.getState().joiningRoom;
  }

  get reconnecting(): boolean {
    return this.call?.isOffline ?? false;
  }

  get heldByPersonalCall(): boolean {
    return this.call?.isHeld ?? false;
  }

  on(listener: () => void): () => void {
    return useRoomCall.subscribe(listener);
  }

  snapshot(): RoomCallSnapshot | null {
    return useRoomCall.getState().call;
  }

  isMicOn(): boolean {
    return this.call?.isMicOn ?? false;
  }

  isCameraOn(): boolean {
    return this.call?.video.isCameraOn ?? false;
  }

  localMediaStream(): MediaStream | null {
    return this.call?.stream ?? null;
  }

  speakingLevels(): SpeakingLevels {
    return this.readLevels();
  }

  /** Another call keeps this room's from beginning. */
  busyElsewhere(room: BareJid): boolean {
    const isElsewhere = this.call !== null && (!this.call.isJoined || this.call.room !== room);
    return isElsewhere || callController.isBusy;
  }

  toggle(room: BareJid): Promise<void> {
    return this.activeRoom === room ? this.leave() : this.join(room);
  }

  /**
   * Enters a room's call, and leaves another one for it. Resolves also when it was left meanwhile.
   */
  async join(room: BareJid, options: JoinCallOptions = {}): Promise<void> {
    if (this.call?.room === room) return;
    requireCalls();
    requireXmpp();
    if (callController.isBusy) throw new Failure('private_call_first');
    if (!isInRoom(room)) throw new Failure('not_in_group');
    const left = this.leave();
    const log = startCallReport(`Групповой звонок ${room}`);
    const call: GroupCall = new GroupCall({
      ...{ room, log, rejoin: options.rejoinMuc },
      ...{ isListenOnly: options.listenOnly, isMuted: options.startMuted },
      onChange: () => this.show(call),
      onDropped: (notice) => {
        log('error', notice);
        showToast(notice);
        void this.leave();
      },
    });
    this.call = call;
    useRoomCall.setState({ joiningRoom: room });
    try {
      await left;
      await call.enter();
    } catch (error) {
      const wasLeft = call.isOver;
      if (this.call === call) await this.leave();
      if (!wasLeft) throw error;
      log('info', 'вход прерван');
      return;
    } finally {
      // The user may have left and be entering the same room again.
      if (this.call === call) useRoomCall.setState({ joiningRoom: null });
    }
    this.readLevels = createLevels(call);
    this.follow(call);
    this.show(call);
    this.isUnannounced = !options.silent;
    this.announceFirst();
  }

  /** Resolves when the others know. */
  leave(): Promise<void> {
    const { call } = this;
    if (!call) return this.leaving;
    if (call.isJoined) playHangupSound();
    this.call = null;
    this.stopFollowing();
    useRoomCall.setState(NOTHING);
    const left = call.leave().catch((error) => {
      appLog.warn('call', '[room] leave presence failed', error);
    });
    this.leaving = Promise.all([this.leaving, left]).then(() => {});
    return this.leaving;
  }

  setMicOn(isOn: boolean): void {
    this.call?.setMicOn(isOn);
  }

  /** Shows the user to all in a cabin; resolves also when it was left meanwhile. */
  async setCamera(isOn: boolean): Promise<void> {
    const call = this.requireCall();
    await call.video.setCamera(isOn);
    if (!isOn || call !== this.call) return;
    if (call.isHeld) showToast(AFTER_PRIVATE_CALL);
    const blind = [...call.members.values()].filter(({ platform }) => !platform).length;
    if (blind > 0) showToast(blind === 1 ? ONE_IS_BLIND : SOME_ARE_BLIND);
  }

  /** To the other camera of a phone. */
  async flipCamera(): Promise<void> {
    await this.requireCall().video.switchCamera();
  }

  /** Asks the members of the room to come. */
  async announceInChat(): Promise<void> {
    const { activeRoom: room } = this;
    if (!room) return;
    // What can't leave now would stand in the chat as a failed message.
    const obstacle = whyUnreadable(room);
    if (obstacle) throw obstacle;
    await sendChatMessage(room, ANNOUNCEMENT, NOW);
  }

  /** The user has agreed to somebody, or has compared a device: the two may hear each other now. */
  readonly noteTrust = (): void => {
    this.call?.noteTrust();
    this.announceFirst();
  };

  /** Takes what belongs to the call of a room. */
  readonly handleIq = (iq: XmlElement): boolean => {
    const jingle = iq.getChild('jingle', NS.JINGLE);
    const { from = '' } = iq.attrs;
    const [room, nick] = [bareJid(from), jidResource(from)];
    if (!jingle || !nick) return false;
    const { action, sid = '' } = jingle.attrs;
    const isOffer = action === 'session-initiate' && jingle.getChild('muji', MUJI_NS) !== undefined;
    // Strangers get no answer.
    if (
      isOffer &&
      isOccupant(from) &&
      bareJid(jingle.getChild('muji', MUJI_NS)?.attrs.room ?? '') !== room
    ) {
      void sendTerminate(from, sid, 'decline');
      return true;
    }
    if (this.call?.room !== room || (action === 'session-initiate' && !isOffer)) return false;
    return this.call.takeJingle(nick, jingle);
  };

  private requireCall(): GroupCall {
    if (!this.call?.isJoined) throw new Failure('cabin_first');
    return this.call;
  }

  /** Whoever is the first in a call says so, as soon as the others may read it. */
  private announceFirst(): void {
    const { call } = this;
    if (!this.isUnannounced || !call || whyUnreadable(call.room)) return;
    this.isUnannounced = false;
    if (call.members.size > 0) return;
    this.announceInChat().catch((error) => appLog.warn('call', '[room] announce failed', error));
  }

  private follow(call: GroupCall): void {
    // Somebody closes the page. There is no time to seal anything, but the room can tell the others.
    const sayGoodbye = () => {
      markCallRoom(call.room, null);
      void sendRoomPresence(call.room);
    };
    const hold = () => call.hold(isInPrivateCall());
    const stops = [
      callController.on(hold),
      onMucSelfGone((room) => {
        if (room !== call.room) return;
        // Only what nobody has meant is worth coming back.
        if (absenceFrom(room) === 'failed') call.noteOutside();
        else void this.leave();
      }),
      onMucDestroyed((room) => {
        if (room === call.room) void this.leave();
      }),
      () => window.removeEventListener(ROOM_RECIPIENTS_EVENT, this.noteTrust),
      () => window.removeEventListener('pagehide', sayGoodbye),
    ];
    window.addEventListener(ROOM_RECIPIENTS_EVENT, this.noteTrust);
    window.addEventListener('pagehide', sayGoodbye);
    this.stopFollowing = () => {
      for (const stop of stops) stop();
    };
    hold();
  }

  private show(call: GroupCall): void {
    if (call !== this.call || !call.isJoined) return;
    const peers = [...call.members.values()].map((member): RoomCallPeer => {
      const { nick, person, platform, isMuted, isCameraOn } = member;
      const { state, error, isLost, stream } = member;
      return { nick, person, platform, isMuted, isCameraOn, state, error, isLost, stream };
    });
    const { room, nick, isMicOn, isHeld, isOffline, video } = call;
    useRoomCall.setState({
      call: {
        ...{ room, myNick: nick, micOn: isMicOn, isHeld, isOffline },
        ownPicture: video.track,
        peers: peers.sort((a, b) => a.nick.localeCompare(b.nick)),
      },
    });
  }
}

export const roomCallManager = new RoomCallManager();

/** Why a text to a room would have to wait; null when it can leave. */
function whyUnreadable(room: BareJid): Failure | null {
  if (mustWaitForRoom(room)) return new Failure('members_to_approve');
  const isAwaited = useSession.getState().getMucMemberBareJids(room).some(hasNoDevices);
  return isAwaited ? new Failure('explained', AWAITED) : null;
}
