import { cycleCallRoute, startCallAudio } from '../../calls/audio/call-audio';
import { useCallRoute } from '../../calls/audio/state';
import { setCabinSelf } from '../../calls/group/cabin-state';
import { type RoomCallSnapshot, roomCallManager, useRoomCall } from '../../calls/group/manager';
import { sendRoomPresence } from '../../calls/group/presence';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { withFields } from '../../common/record';
import { showToast } from '../../kit/toast';
import { noteCabin } from '../../location/sharing';
import { unapprovedIn } from '../../messaging/rooms/readers';
import { isMucSendReady, useRoomStandings } from '../../messaging/rooms/standing';
import { isEveryDeviceChecked } from '../../omemo/devices-to-check';
import { ROOM_RECIPIENTS_EVENT } from '../../omemo/room-recipients';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';
import { sessionGuard } from '../../session/guard';
import { cabinRobotRelay } from '../computer-sound/robot';
import { enterCabin } from '../directory/rooms';
import { Film } from '../film/film';
import { LedCabin } from '../lead/led-cabin';
import { Tunora } from '../music/tunora';
import { Screens } from '../screen/screens';
import { useScreens } from '../screen/state';
import { VoiceMixer } from '../voice/mixer';
import { forgetGuestVoices, useGuestVoices } from '../voice/prefs';
import { OwnVoice } from './own-voice';
import { useOpenCabin } from './state';

const TO_REVIEW = 'Проверьте участников каюты – затем подключим защищённый разговор';
const NO_MICROPHONE = 'Без микрофона: вы слушаете. Разрешить – в настройках';
const UNHEARD = 'Слышно не всех: проверьте, кто пришёл';
const IN_PRIVATE_CALL = 'Идёт личный звонок: микрофон каюты выключен';
const AFTER_PRIVATE_CALL = 'Микрофон каюты включится, когда закончится личный звонок';

/** The user's stay in a cabin: its talk, and what they say and hear of it. All of it ends with `leave`. */
export class Visit {
  private readonly life = new AbortController();
  /** The user wants to talk here, though something may keep them from it for now. */
  private isVoiceWanted = false;
  /** The way into the talk; aborted when the user thinks better of it. */
  private entering: AbortController | null = null;
  private talk: { mixer: VoiceMixer; end: AbortController } | null = null;
  private hasNoMicrophone = false;
  private error: string | null = null;
  readonly screens: Screens;
  shared: ReturnType<typeof shareIn>;
  private readonly own = new OwnVoice(this.life.signal, () => this.update());

  constructor(readonly room: BareJid) {
    const { signal } = this.life;
    const stops = [
      useRoomCall.subscribe(this.update),
      useSettings.subscribe(this.update),
      useGuestVoices.subscribe(this.update),
      useScreens.subscribe(this.update),
      // After a new line the directory enters the room again, whoever else belongs to it then.
      useRoomStandings.subscribe(this.goOn),
      useSession.subscribe(({ contacts }, before) => {
        if (contacts !== before.contacts) this.goOn();
      }),
    ];
    signal.addEventListener('abort', () => {
      for (const stop of stops) stop();
      forgetGuestVoices();
    });
    window.addEventListener(ROOM_RECIPIENTS_EVENT, this.goOn, { signal });
    noteCabin(room);
    signal.addEventListener('abort', () => noteCabin(null));
    this.shared = shareIn(room);
    this.screens = new Screens(room, signal);
    this.update();
  }

  /** The music of another cabin is heard here from now on, and its film seen; the talk stays. */
  async hostMusic(room: BareJid): Promise<void> {
    const { shared } = this;
    await stopSharing(shared);
    if (this.life.signal.aborted || this.shared !== shared) return;
    this.shared = shareIn(room);
    this.shared.music.setMuted(this.own.isDeafened);
  }

  /** Waits where the members aren't all known to the user yet, and goes on by itself. */
  async joinVoice(isListenOnly: boolean): Promise<void> {
    if (this.talk || this.entering) return;
    this.isVoiceWanted = true;
    this.own.isListenOnly = isListenOnly;
    this.hasNoMicrophone = false;
    if (isReady(this.room)) await this.enterTalk();
    else this.update();
  }

  /** Resolves when the others know. */
  async leaveVoice(): Promise<void> {
    this.isVoiceWanted = false;
    this.entering?.abort();
    this.entering = null;
    const { activeRoom, joiningRoom } = roomCallManager;
    const left = [activeRoom, joiningRoom].includes(this.room) && roomCallManager.leave();
    this.update();
    await left;
  }

  async leave(): Promise<void> {
    // Whoever goes on with the music has to be there still, and so has this device.
    const left = Promise.all([stopSharing(this.shared), this.leaveVoice()]);
    this.life.abort();
    setCabinSelf({ deaf: false });
    useOpenCabin.setState({ cabin: null });
    await left;
  }

  setMicOn(isOn: boolean): void {
    if (isOn && this.talk && roomCallManager.heldByPersonalCall) showToast(AFTER_PRIVATE_CALL);
    this.own.setOn(isOn);
  }

  setDeafened(isDeafened: boolean): void {
    this.own.setDeafened(isDeafened);
    this.shared.music.setMuted(isDeafened);
  }

  pressKey(): void {
    if (this.talk) this.own.pressKey();
  }

  releaseKey(): void {
    this.own.releaseKey();
  }

  /** Whatever has changed: all that follows from it is done here. */
  private readonly update = (): void => {
    if (this.life.signal.aborted) return;
    if (this.call()) this.talk ??= this.beginTalk();
    else if (this.talk) this.endTalk();
    if (this.talk || this.entering) this.own.follow();
    this.tellOthers();
    const call = this.call();
    const playback = cabinRobotRelay.playback;
    const { isDeafened } = this.own;
    if (call?.micOn) this.hasNoMicrophone = false;
    this.talk?.mixer.update({
      voices: call?.peers ?? [],
      own: roomCallManager.localMediaStream(),
      music: playback?.stream,
      ownMusic: cabinRobotRelay.sent,
      isDeafened,
    });
    const shown = {
      room: this.room,
      voice: call ? 'on' : this.entering ? 'joining' : 'off',
      isPushToTalk: useSettings.getState().cabinPtt,
      isDeafened,
      player: playback?.nick ?? null,
      notice: this.notice(call),
      error: this.error,
    } as const;
    const { cabin } = useOpenCabin.getState();
    const changed = cabin ? withFields(cabin, shown) : shown;
    if (changed !== cabin) useOpenCabin.setState({ cabin: changed });
  };

  private call(): RoomCallSnapshot | null {
    const { call } = useRoomCall.getState();
    return call?.room === this.room ? call : null;
  }

  private notice(call: RoomCallSnapshot | null): string | null {
    if (call?.isHeld) return IN_PRIVATE_CALL;
    if (call && this.hasNoMicrophone) return NO_MICROPHONE;
    if (call) return waitsForUser(call) ? UNHEARD : null;
    const isWaiting = this.isVoiceWanted && !this.entering;
    return isWaiting && unapprovedIn(this.room).length > 0 ? TO_REVIEW : null;
  }

  private beginTalk(): Visit['talk'] {
    const end = new AbortController();
    const life = AbortSignal.any([this.life.signal, end.signal]);
    void playAloud(life);
    const isThere = (nick: string) =>
      this.call()?.peers.some((peer) => peer.nick === nick) ?? false;
    cabinRobotRelay.begin({ room: this.room, life, isThere, onChange: this.update });
    return { end, mixer: new VoiceMixer(life) };
  }

  /** Whatever has ended it, also another call: only the user brings it back. */
  private endTalk(): void {
    this.talk?.end.abort();
    this.talk = null;
    this.isVoiceWanted = false;
    this.own.releaseKey();
  }

  private tellOthers(): void {
    const isNews = setCabinSelf({ deaf: this.own.isDeafened });
    // Without a line nobody can be told; whoever enters the room again says it there.
    if (isNews && this.call()) sendRoomPresence(this.room).catch(() => {});
  }

  /** What has kept the user from talking may be over. */
  private readonly goOn = (): void => {
    if (!this.isVoiceWanted || this.talk || this.entering) return;
    if (isReady(this.room) && !roomCallManager.busyElsewhere(this.room)) void this.enterTalk();
    else this.update();
  };

  private async enterTalk(): Promise<void> {
    const entering = new AbortController();
    const { signal } = entering;
    const guard = sessionGuard();
    this.entering = entering;
    this.error = null;
    const joined = this.joinCall(signal);
    this.update();
    try {
      await joined;
    } catch (error) {
      if (signal.aborted) return;
      appLog.warn('music', 'voice join failed', error);
      this.error = errorText(error);
    }
    if (signal.aborted) return;
    this.entering = null;
    // What a broken line has cost is tried again as soon as there is another.
    if (!this.talk && guard.current()) this.isVoiceWanted = false;
    this.update();
    this.goOn();
  }

  private async joinCall(signal: AbortSignal): Promise<void> {
    const rejoinMuc = async () => (await enterCabin(this.room)) === 'in';
    const enter = () =>
      roomCallManager.join(this.room, { ...this.own.begin(), silent: true, rejoinMuc });
    try {
      await enter();
    } catch (error) {
      const isRefused = error instanceof Failure && error.code === 'microphone_not_opened';
      if (!isRefused || signal.aborted) throw error;
      appLog.info('music', 'no microphone, joining voice as listener');
      this.own.isListenOnly = true;
      this.hasNoMicrophone = true;
      await enter();
      if (!signal.aborted) showToast(NO_MICROPHONE);
    }
  }
}

/** What the devices in a cabin hear and see together. */
function shareIn(room: BareJid) {
  const cabin = new LedCabin(room);
  const music = new Tunora(cabin, { isFilmOn: () => film.sync.state !== null });
  const film = new Film(cabin, { quiet: () => music.rest() });
  return { cabin, music, film };
}

/** Resolves when the others can go on. */
function stopSharing({ cabin, film }: ReturnType<typeof shareIn>): Promise<void> {
  film.leave();
  return cabin.leave();
}

/** Nobody is heard before the user has agreed to all who hear them. */
function isReady(room: BareJid): boolean {
  return isMucSendReady(room) && unapprovedIn(room).length === 0;
}

/** Somebody isn't heard before the user has looked at them or their device. */
function waitsForUser({ room, peers }: RoomCallSnapshot): boolean {
  return peers.some(
    ({ state, person }) =>
      state === 'failed' &&
      person !== null &&
      (unapprovedIn(room).includes(person) || !isEveryDeviceChecked(person)),
  );
}

/** A phone gives the talk of a cabin to the room, not to an ear. */
async function playAloud(life: AbortSignal): Promise<void> {
  // The call has begun it; here it is only waited for.
  await startCallAudio('room');
  if (!life.aborted && useCallRoute.getState().route === 'ear') await cycleCallRoute();
}
