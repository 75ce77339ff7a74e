import { roomCallManager } from '../../calls/group/manager';
import { isCabinJid } from '../../chats/conversation';
import { isInRoom } from '../../chats/live-rooms';
import type { XmlElement } from '../../chats/stanza';
import type { BareJid } from '../../common/jid';
import { notInRoom } from '../../messaging/rooms/standing';
import type { CabinPerson } from '../../platform/setting-values';
import { useSettings } from '../../platform/settings';
import { enterCabin } from '../directory/rooms';
import type { Film } from '../film/film';
import type { LedCabin } from '../lead/led-cabin';
import type { Tunora } from '../music/tunora';
import type { Screens } from '../screen/screens';
import { setGuestVoice, setVoicePrefs } from '../voice/prefs';
import { personBehind } from './members';
import { Visit } from './visit';

const OTHER_CALL_ENDS = 'Групповой звонок в другом чате завершится. Войти?';

/** The cabin that the user is in: one at a time. What screens show of it is in `useOpenCabin`. */
class MusicRoomManager {
  private visit: Visit | null = null;

  get activeRoom(): BareJid | null {
    return this.visit?.room ?? null;
  }

  /** Who leads there, and by which clock: the cabin whose music is heard, mostly the open one. */
  get cabin(): LedCabin | null {
    return this.visit?.shared.cabin ?? null;
  }

  /** What plays in the open cabin. */
  get music(): Tunora | null {
    return this.visit?.shared.music ?? null;
  }

  /** What is shown in the open cabin. */
  get screens(): Screens | null {
    return this.visit?.screens ?? null;
  }

  /** Takes what belongs to something that is shown there. */
  readonly handleIq = (iq: XmlElement): boolean => this.screens?.handleIq(iq) ?? false;

  /** The user has decided about somebody's device, which may see something there. */
  readonly noteTrust = (): void => this.screens?.noteTrust();

  /** What is watched in the open cabin. */
  get film(): Film | null {
    return this.visit?.shared.film ?? null;
  }

  /** The account has entered the room already. The talk is joined unless another call goes on. */
  open(room: BareJid): void {
    if (!isCabinJid(room) || !isInRoom(room)) throw notInRoom('failed');
    if (this.activeRoom === room) return;
    void this.close();
    this.visit = new Visit(room);
    if (!roomCallManager.busyElsewhere(room)) void this.joinVoice();
  }

  /** Plays the music of a cabin, and leads it. Whoever talks in another one goes on talking there. */
  async hostCabin(room: BareJid): Promise<void> {
    if ((await enterCabin(room)) !== 'in') throw notInRoom('failed');
    if (!this.visit) this.open(room);
    else if (this.cabin?.room !== room) await this.visit.hostMusic(room);
    await this.music?.claim();
  }

  /** Resolves when the others know. The account stays in the room. */
  async close(): Promise<void> {
    const { visit } = this;
    this.visit = null;
    await visit?.leave();
  }

  /** The cabin is the user's no more: neither its talk nor its music goes on here. */
  async drop(room: BareJid): Promise<void> {
    if (this.activeRoom === room) await this.close();
    else if (this.cabin?.room === room) await this.visit?.hostMusic(this.visit.room);
  }

  /** Without a wish, as the settings say. */
  async joinVoice({ listenOnly = useSettings.getState().cabinListenOnly } = {}): Promise<void> {
    await this.visit?.joinVoice(listenOnly);
  }

  async leaveVoice(): Promise<void> {
    await this.visit?.leaveVoice();
  }

  /** What to ask the user before the talk is joined; null when nothing ends by it. */
  joinVoiceQuestion(): string | null {
    const { activeRoom, joiningRoom } = roomCallManager;
    const other = joiningRoom ?? activeRoom;
    return this.visit && other && other !== this.activeRoom ? OTHER_CALL_ENDS : null;
  }

  /** Holds also for later visits. */
  setMicOn(isOn: boolean): void {
    useSettings.getState().patch({ cabinMicMuted: !isOn });
    this.visit?.setMicOn(isOn);
  }

  setPtt(isOn: boolean): void {
    useSettings.getState().patch({ cabinPtt: isOn });
  }

  pttDown(): void {
    this.visit?.pressKey();
  }

  pttUp(): void {
    this.visit?.releaseKey();
  }

  setDeafened(isDeafened: boolean): void {
    this.visit?.setDeafened(isDeafened);
  }

  /** For this user only, wherever they meet. */
  setUserMuted(nick: string, muted: boolean): void {
    changeVoice(nick, { muted });
  }

  /** From 0 to 3; 1 is as it comes. */
  setUserVolume(nick: string, volume: number): void {
    changeVoice(nick, { volume });
  }
}

export const musicRoomManager = new MusicRoomManager();

function changeVoice(nick: string, changes: Partial<CabinPerson>): void {
  const person = personBehind(nick);
  if (person) setVoicePrefs(person, changes);
  else setGuestVoice(nick, changes);
}
