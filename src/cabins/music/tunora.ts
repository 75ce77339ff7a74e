import { loudnessBeside, onLoudnessBeside } from '../../calls/loudness';
import { newStanzaId } from '../../chats/stanza';
import type { BareJid } from '../../common/jid';
import { cutText } from '../../common/text';
import { openOutside } from '../../kit/open-outside';
import { Failure } from '../../platform/failure';
import { steadyNow } from '../lead/clock';
import type { LedCabin } from '../lead/led-cabin';
import { fetchTrack, nameInLink } from './add-track';
import { createBringers } from './bringers';
import { parseYandexMusicLink, safeMusicUrl } from './links';
import { playAlong } from './play-along';
import { MusicPlayer } from './player';
import { MusicRequests } from './requests';
import {
  LONGEST_TITLE,
  MUSIC_QUEUE_LIMIT,
  type MusicNews,
  type MusicTrack,
  type MusicWish,
} from './state';
import { NO_MUSIC, useMusic } from './store';
import { MusicSync } from './sync';
import type { TimelineHead } from './timeline';
import { TrackUploads } from './uploads';
import { encodeMusicMessage } from './wire';

/** So often everything is looked at anew. */
const SCHEDULE_MS = 1000;
/** Later it would only disturb. */
const CUE_LATE_MS = 5000;
const SAME_CUE_MS = 1500;
const RESTARTS_AFTER_MS = 4000;
const QUEUED_LIMIT_MS = 30_000;
/** Songs follow one another more slowly. For what comes sooner there is the link in the player. */
const MOST_WINDOWS = 5;
const WINDOWS_MS = 5 * 60_000;

/** What a cabin's music needs from around it. */
interface TunoraNeeds {
  /** A film wants to be heard alone. */
  isFilmOn(): boolean;
}

/** What plays in one cabin, and what this device does about it. All of it ends with the user's stay there. */
export class Tunora {
  private readonly sync: MusicSync;
  private readonly player: MusicPlayer;
  private readonly uploads: TrackUploads;
  private readonly bringers = createBringers();
  private readonly requests: MusicRequests;
  private openedCue: { id: string; at: number } | null = null;
  private windowsAt: readonly number[] = [];

  constructor(
    private readonly cabin: LedCabin,
    { isFilmOn }: TunoraNeeds,
  ) {
    const { lead, signal } = cabin;
    const personOf = (nick: string) => this.personOf(nick) ?? '';
    const send = (message: MusicNews) => cabin.send(encodeMusicMessage(message));
    const ownNick = () => cabin.ownNick;
    this.player = new MusicPlayer(signal, () => this.show(), personOf);
    this.sync = new MusicSync({ send, onChange: () => this.apply(), now: steadyNow }, lead, signal);
    const { sync, bringers } = this;
    this.requests = new MusicRequests({
      life: signal,
      lead,
      sync,
      bringers,
      send,
      ownNick,
      isFilmOn,
    });
    this.uploads = new TrackUploads(
      { ownNick, deliver: (track) => this.deliver(track), onChange: () => this.show() },
      signal,
    );
    const stopLoudness = onLoudnessBeside(() => this.setVolume());
    signal.addEventListener('abort', () => {
      stopLoudness();
      useMusic.setState(NO_MUSIC);
    });
    this.setVolume();
  }

  get room(): BareJid {
    return this.cabin.room;
  }

  setMuted(isMuted: boolean): void {
    this.player.setMuted(isMuted);
  }

  take(message: MusicNews, from: string): void {
    this.bringers.noteRequest(message, from);
    if (message.kind === 'state') this.sync.take(message, from);
    else this.requests.take(message, from);
  }

  /** Songs stay when the people who have added them go. */
  personOf(nick: string): BareJid | null {
    return this.cabin.personOf(nick);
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
    if (!(await this.cabin.claim())) throw new Failure('music_led');
  }

  /** Something else wants to be heard. */
  async rest(): Promise<void> {
    if (this.readHead().index >= 0 && !this.sync.state?.paused) await this.pause();
  }

  async handOver(nick: string): Promise<void> {
    await this.cabin.lead.handOver(nick);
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
    await this.cabin.findLeader();
    for (const file of files) await this.addSong(file.name, async () => file);
  }

  dismissUpload(id: string): void {
    this.uploads.dismiss(id);
  }

  async addFromUrl(url: string): Promise<void> {
    await this.cabin.findLeader();
    await this.addSong(nameInLink(url), () => fetchTrack(url, this.cabin.signal));
  }

  async propose(url: string, title: string): Promise<void> {
    const safe = safeMusicUrl(url);
    if (!safe) throw new Failure('music_link_broken');
    await this.cabin.findLeader();
    const by = this.cabin.ownNick;
    const named = cutText(title.trim(), LONGEST_TITLE);
    const wish = { id: newStanzaId('w'), url: safe, title: named, by, ts: Date.now() };
    await this.requests.make({ kind: 'wish', wish });
  }

  async openForAll(url: string): Promise<void> {
    const link = parseYandexMusicLink(url);
    if (!link) throw new Failure('music_link_foreign');
    await this.cabin.findLeader();
    await this.requests.command({ op: 'yandex', url: link.url });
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
    const limit = steadyNow() + QUEUED_LIMIT_MS;
    while (!isThere()) {
      this.cabin.signal.throwIfAborted();
      if (steadyNow() > limit) throw new Failure('track_not_taken');
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
  }

  /** Lets the player play what the common time says. */
  private apply(): void {
    const { lead, signal } = this.cabin;
    if (signal.aborted) return;
    const { queue = [], wishes = [], dj } = this.sync.state ?? {};
    for (const song of [...queue, ...wishes]) if (song.by === dj) this.bringers.note(song);
    playAlong(this.sync.state, lead, this.player);
    const head = this.readHead();
    const track = this.sync.state?.queue[head.index];
    if (track?.link && lead.now() !== null) this.openCue(track.id, track.link, head);
    this.show();
  }

  /** Everybody's own music service opens the song at the same moment. */
  private openCue(id: string, link: string, { startAt }: TimelineHead): void {
    const at = this.cabin.lead.ownTime(startAt);
    const late = steadyNow() - at;
    if (late < 0 && late > -SCHEDULE_MS) setTimeout(() => this.apply(), -late);
    if (this.sync.state?.paused || late < 0 || late > CUE_LATE_MS) return;
    const { openedCue } = this;
    if (openedCue?.id === id && Math.abs(openedCue.at - at) < SAME_CUE_MS) return;
    this.openedCue = { id, at };
    const now = steadyNow();
    const windowsAt = this.windowsAt.filter((openedAt) => now - openedAt < WINDOWS_MS);
    if (windowsAt.length >= MOST_WINDOWS) return;
    this.windowsAt = [...windowsAt, now];
    openOutside(link);
  }

  private setVolume(): void {
    this.player.setVolume(loudnessBeside('musicVolume'));
  }

  private show(): void {
    const { lead, isHeard, signal } = this.cabin;
    if (signal.aborted) return;
    const { state } = this.sync;
    const { isLeader, isLed, isAsking, clock } = lead;
    const track = state?.queue[this.readHead().index];
    const song = track ? this.player.stateOf(track) : null;
    const { list: uploads } = this.uploads;
    useMusic.setState({ state, isLeader, isLed, isAsking, isHeard, clock, uploads, song });
  }
}
