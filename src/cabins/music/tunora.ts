import { cabinPeople } from '../../calls/group/cabin-state';
import { sendRoomPresence } from '../../calls/group/presence';
import { loudnessBeside, onLoudnessBeside } from '../../calls/loudness';
import { isDeviceNick } from '../../chats/device-nicks';
import { liveRoom } from '../../chats/live-rooms';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import type { BareJid } from '../../common/jid';
import { cutText } from '../../common/text';
import { openOutside } from '../../kit/open-outside';
import { giveBackDeviceNick, takeDeviceNick } from '../../messaging/rooms/device-nick';
import { ownNick } from '../../messaging/rooms/own-presence';
import { unapprovedIn } from '../../messaging/rooms/readers';
import { isMucSendReady } from '../../messaging/rooms/standing';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { sendControl } from '../../signals/sealing';
import { fetchTrack, nameInLink } from './add-track';
import { createBringers } from './bringers';
import { musicNow } from './clock';
import { parseYandexMusicLink, safeMusicUrl } from './links';
import { playAlong } from './play-along';
import { MusicPlayer } from './player';
import { MusicRequests } from './requests';
import {
  LONGEST_TITLE,
  MUSIC_QUEUE_LIMIT,
  type MusicMessage,
  type MusicTrack,
  type MusicWish,
} from './state';
import { NO_MUSIC, useMusic } from './store';
import { MusicSync } from './sync';
import type { TimelineHead } from './timeline';
import { TrackUploads } from './uploads';
import { encodeMusicMessage } from './wire';

const SCHEDULE_MS = 1000;
/** Later it would only disturb. */
const CUE_LATE_MS = 5000;
const SAME_CUE_MS = 1500;
const RESTARTS_AFTER_MS = 4000;
const QUEUED_LIMIT_MS = 30_000;
const GOODBYE_MS = 2000;
/** Songs follow one another more slowly. For what comes sooner there is the link in the player. */
const MOST_WINDOWS = 5;
const WINDOWS_MS = 5 * 60_000;

/** What plays in one cabin, and what this device does about it. All of it ends with `leave`. */
export class Tunora {
  private readonly life = new AbortController();
  private readonly sync: MusicSync;
  private readonly player: MusicPlayer;
  private readonly uploads: TrackUploads;
  /** The others know this device by a name of its own, talking or not. */
  private readonly named: Promise<void>;
  /** Whoever has been here since this began, by nick. */
  private readonly people = new Map<string, BareJid>();
  private readonly bringers = createBringers();
  private readonly requests: MusicRequests;
  /** The cabin's film keeps this true. */
  isFilmOn = false;
  /** The others would understand a question. */
  private isHeard = false;
  private openedCue: { id: string; at: number } | null = null;
  private windowsAt: readonly number[] = [];

  constructor(readonly room: BareJid) {
    this.named = this.showDevice();
    const { signal } = this.life;
    const personOf = (nick: string) => this.personOf(nick) ?? '';
    this.player = new MusicPlayer(signal, () => this.show(), personOf);
    this.sync = new MusicSync(
      {
        send: (message, to) => this.send(message, to),
        ownNick: () => ownNick(room),
        seats: () => this.seats(),
        onChange: () => this.apply(),
        newId: () => newStanzaId('pg'),
        now: musicNow,
      },
      signal,
    );
    this.requests = new MusicRequests({
      ...{ sync: this.sync, bringers: this.bringers },
      send: (message) => this.send(message),
      ownNick: () => ownNick(room),
      isFilmOn: () => this.isFilmOn,
    });
    this.uploads = new TrackUploads(
      {
        ownNick: () => ownNick(room),
        deliver: (track) => this.deliver(track),
        onChange: () => this.show(),
      },
      signal,
    );
    const timer = setInterval(() => this.apply(), SCHEDULE_MS);
    const stopLoudness = onLoudnessBeside(() => this.setVolume());
    signal.addEventListener('abort', () => {
      clearInterval(timer);
      stopLoudness();
      useMusic.setState(NO_MUSIC);
    });
    this.setVolume();
    void this.named.then(() => this.apply());
  }

  /** Resolves when the others can go on with the music. */
  async leave(): Promise<void> {
    const handedOver = this.sync.handOver(this.sync.successor()).catch(() => {});
    await Promise.race([handedOver, new Promise((resolve) => setTimeout(resolve, GOODBYE_MS))]);
    this.life.abort();
  }

  setMuted(isMuted: boolean): void {
    this.player.setMuted(isMuted);
  }

  take(message: MusicMessage, from: string): void {
    // Whoever only belongs to the cabin has no say. A leader's goodbye may open when he has gone.
    const isLeader = from === this.sync.state?.dj;
    if (!isLeader && !this.isHere(from)) return;
    this.bringers.noteRequest(message, from);
    if (message.kind === 'cmd' || message.kind === 'wish') this.requests.take(message, from);
    else this.sync.take(message, from);
  }

  /** Whether this device sits in the cabin. */
  isHere(nick: string): boolean {
    return this.seats().some((seat) => seat.nick === nick);
  }

  /** Songs stay when the people who have added them go. */
  personOf(nick: string): BareJid | null {
    return liveRoom(this.room).occupants.get(nick) ?? this.people.get(nick) ?? null;
  }

  /** The nick of whoever has brought a song or a wish; empty while only the leader says so. */
  bringerOf(song: MusicTrack | MusicWish): string {
    return this.bringers.bringerOf(song);
  }

  /** Where the queue stands at this moment. */
  readHead(): TimelineHead {
    return this.sync.readHead();
  }

  /** The user wants to hear the present song, wherever it lies. */
  requestSong(): void {
    const track = this.sync.state?.queue[this.readHead().index];
    if (track) this.player.request(track);
  }

  async claim(): Promise<void> {
    await this.named;
    if (!(await this.sync.claim())) throw new Failure('music_led');
  }

  /** A film goes by the leader's clock, and wants to be heard alone. */
  async makeRoomForFilm(): Promise<void> {
    await this.findLeader();
    if (this.readHead().index >= 0 && !this.sync.state?.paused) await this.pause();
  }

  async handOver(nick: string): Promise<void> {
    await this.sync.handOver(nick);
  }

  play(index: number): Promise<void> {
    return this.requests.steer({ op: 'play', index });
  }

  pause(): Promise<void> {
    return this.requests.steer({ op: 'pause' });
  }

  resume(): Promise<void> {
    return this.requests.steer({ op: 'resume' });
  }

  seek(positionMs: number): Promise<void> {
    return this.requests.steer({ op: 'seek', pos: positionMs });
  }

  async next(): Promise<void> {
    const { state } = this.sync;
    if (!state) return;
    const index = this.place() + 1;
    if (state.queue[index]) await this.play(index);
    else await this.requests.steer({ op: 'stop' });
  }

  async prev(): Promise<void> {
    if (!this.sync.state?.queue.length) return;
    const { index, positionMs } = this.readHead();
    const isRestart = index >= 0 && positionMs > RESTARTS_AFTER_MS;
    await this.play(isRestart ? index : Math.max(0, this.place() - 1));
  }

  removeTrack(id: string): Promise<void> {
    return this.requests.steer({ op: 'drop', trackId: id });
  }

  moveTrack(id: string, delta: number): void {
    const queue = [...(this.sync.state?.queue ?? [])];
    const from = queue.findIndex((track) => track.id === id);
    const [track, other] = [queue[from], queue[from + delta]];
    if (!track || !other) return;
    queue[from] = other;
    queue[from + delta] = track;
    this.requests.change({ do: 'queue', queue });
  }

  removeWish(id: string): void {
    const wishes = this.sync.state?.wishes.filter((wish) => wish.id !== id) ?? [];
    this.requests.change({ do: 'wishes', wishes });
  }

  /** One after the other; what fails stays in the list with its reason. */
  async addFiles(files: readonly File[]): Promise<void> {
    await this.findLeader();
    for (const file of files) await this.addSong(file.name, async () => file);
  }

  dismissUpload(id: string): void {
    this.uploads.dismiss(id);
  }

  async addFromUrl(url: string): Promise<void> {
    await this.findLeader();
    await this.addSong(nameInLink(url), () => fetchTrack(url, this.life.signal));
  }

  async propose(url: string, title: string): Promise<void> {
    const safe = safeMusicUrl(url);
    if (!safe) throw new Failure('music_link_broken');
    await this.findLeader();
    const by = ownNick(this.room);
    const named = cutText(title.trim(), LONGEST_TITLE);
    const wish = { id: newStanzaId('w'), url: safe, title: named, by, ts: Date.now() };
    await this.requests.make({ kind: 'wish', wish });
  }

  async openForAll(url: string): Promise<void> {
    const link = parseYandexMusicLink(url);
    if (!link) throw new Failure('music_link_foreign');
    await this.findLeader();
    await this.requests.command({ op: 'yandex', url: link.url });
  }

  private async showDevice(): Promise<void> {
    const { room } = this;
    const log = (error: unknown) => appLog.info('music', 'device not shown in the cabin', error);
    this.life.signal.addEventListener('abort', () => void giveBackDeviceNick(room).catch(log));
    await takeDeviceNick(room)
      .then(() => sendRoomPresence(room))
      .catch(log);
  }

  /** Where nobody leads, this device does: what is added or wished for would reach nobody. */
  async findLeader(): Promise<void> {
    await this.named;
    if (!this.sync.isLed) await this.sync.claim();
  }

  private get signal(): AbortSignal {
    return this.life.signal;
  }

  /** The song that counts as the present one, also when the queue has played out. */
  private place(): number {
    const { index } = this.readHead();
    return index >= 0 ? index : (this.sync.state?.cur ?? -1);
  }

  /** A full queue is no news that comes after the upload. */
  private addSong(name: string, getFile: () => Promise<File>): Promise<void> {
    return this.uploads.add(name, async () => {
      const { queue = [] } = this.sync.state ?? {};
      if (queue.length >= MUSIC_QUEUE_LIMIT) throw new Failure('music_queue_full');
      return getFile();
    });
  }

  private async deliver(track: MusicTrack): Promise<void> {
    await this.requests.command({ op: 'add', track });
    await this.whenQueued(track.id);
  }

  /** Only what stands in the common queue is there for all. */
  private async whenQueued(id: string): Promise<void> {
    const isThere = () => this.sync.state?.queue.some((track) => track.id === id);
    const limit = musicNow() + QUEUED_LIMIT_MS;
    while (!isThere()) {
      this.signal.throwIfAborted();
      if (musicNow() > limit) throw new Failure('track_not_taken');
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
  }

  /** After coming in, after a break of the line, and when the members have been agreed to. */
  private askWhenHeard(): void {
    const { room } = this;
    const isNamed = isMucSendReady(room) && isDeviceNick(ownNick(room));
    const isHeard = isNamed && unapprovedIn(room).length === 0;
    if (isHeard && !this.isHeard) {
      this.sync.ask().catch((error) => appLog.info('music', 'state not asked for', error));
    }
    this.isHeard = isHeard;
  }

  /** Lets the player play what the common time says. */
  private apply(): void {
    if (this.signal.aborted) return;
    this.askWhenHeard();
    for (const [nick, person] of liveRoom(this.room).occupants) {
      if (person) this.people.set(nick, person);
    }
    const { queue = [], wishes = [], dj } = this.sync.state ?? {};
    for (const song of [...queue, ...wishes]) if (song.by === dj) this.bringers.note(song);
    playAlong(this.sync, this.player);
    const head = this.readHead();
    const track = this.sync.state?.queue[head.index];
    if (track?.link && this.sync.leaderNow() !== null) this.openCue(track.id, track.link, head);
    this.show();
  }

  /** Everybody's own music service opens the song at the same moment. */
  private openCue(id: string, link: string, { startAt }: TimelineHead): void {
    const at = this.sync.ownTime(startAt);
    const late = musicNow() - at;
    if (late < 0 && late > -SCHEDULE_MS) setTimeout(() => this.apply(), -late);
    if (this.sync.state?.paused || late < 0 || late > CUE_LATE_MS) return;
    const { openedCue } = this;
    if (openedCue?.id === id && Math.abs(openedCue.at - at) < SAME_CUE_MS) return;
    this.openedCue = { id, at };
    const now = musicNow();
    const windowsAt = this.windowsAt.filter((openedAt) => now - openedAt < WINDOWS_MS);
    if (windowsAt.length >= MOST_WINDOWS) return;
    this.windowsAt = [...windowsAt, now];
    openOutside(link);
  }

  private setVolume(): void {
    this.player.setVolume(loudnessBeside('musicVolume'));
  }

  private show(): void {
    if (this.signal.aborted) return;
    const { state, isLeader, isLed, isAsking, clock } = this.sync;
    const track = state?.queue[this.readHead().index];
    const song = track ? this.player.stateOf(track) : null;
    const { list: uploads } = this.uploads;
    const { isHeard } = this;
    useMusic.setState({ state, isLeader, isLed, isAsking, isHeard, clock, uploads, song });
  }

  /** Whoever has a name of his own there sits in the cabin; all other members only belong to it. */
  private seats() {
    const said = cabinPeople(this.room);
    return [...liveRoom(this.room).occupants.keys()]
      .filter(isDeviceNick)
      .map((nick) => ({ nick, isDesktop: said.get(nick)?.plat === 'exe' }));
  }

  private async send(message: MusicMessage, to?: string): Promise<void> {
    const element: XmlElement = encodeMusicMessage(message);
    const hints = (to ? ['no-store', 'no-copy'] : ['no-store']).map((hint) =>
      xml(hint, { xmlns: NS.HINTS }),
    );
    const address = to ? `${this.room}/${to}` : this.room;
    await sendControl('music', address, to ? 'chat' : 'groupchat', element, {
      beside: hints,
      isWanted: () => !this.signal.aborted,
    });
  }
}
