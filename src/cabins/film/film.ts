import { serverNow } from '../../chats/server-clock';
import type { XmlElement } from '../../chats/stanza';
import { type BareJid, jidResource } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { isAesgcmUrl } from '../../messaging/files/aesgcm-link';
import { isKnownServer } from '../../messaging/files/known-server';
import { omemoManager } from '../../omemo/manager';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { steadyNow } from '../lead/clock';
import type { LedCabin } from '../lead/led-cabin';
import { measureLink, uploadFilm } from './add-film';
import { openWatchState, requestWatchState, sendWatchState } from './sealing';
import { type FilmToOpen, safeWatchUrl, UNTITLED, type WatchMessage } from './state';
import { NO_FILM, useFilm } from './store';
import { FilmSync } from './sync';

/** What a cabin's film needs from around it. */
interface AroundFilm {
  /** It wants to be heard alone. */
  quiet(): Promise<void>;
}

/** What one cabin watches, by the clock of whoever leads there. It ends with `leave`. */
export class Film {
  readonly sync: FilmSync;
  private readonly life = new AbortController();
  private uploading: AbortController | null = null;
  private wasHeard = false;
  /** Links that the user has agreed to ask strangers for. */
  private readonly wanted = new Set<string>();

  constructor(
    private readonly cabin: LedCabin,
    private readonly around: AroundFilm,
  ) {
    const { signal } = this.life;
    this.sync = new FilmSync(
      {
        send: (message) => this.send(message),
        ownNick: () => cabin.ownNick,
        isHere: (nick) => cabin.isHere(nick),
        leader: () => cabin.lead.known,
        onChange: () => this.showState(),
        now: steadyNow,
        commonNow: serverNow,
      },
      signal,
    );
    cabin.lead.share({ onChange: () => this.follow() }, signal);
    signal.addEventListener('abort', () => {
      this.uploading?.abort(new Failure('film_left_behind'));
      useFilm.setState(NO_FILM);
    });
  }

  get room(): BareJid {
    return this.cabin.room;
  }

  leave(): void {
    this.life.abort();
  }

  take(message: WatchMessage, from: string): void {
    // Whoever only belongs to the cabin has no say.
    if (this.cabin.isHere(from)) this.sync.take(message);
  }

  async takeSealed(message: XmlElement): Promise<void> {
    const from = jidResource(message.attrs.from ?? '');
    try {
      const news = await openWatchState(message, this.cabin.lead.known?.nick ?? '');
      if (!this.life.signal.aborted) this.take({ kind: 'watch', ...news }, from);
    } catch (error) {
      if (this.life.signal.aborted) return;
      appLog.warn('room', '[watch] unauthenticated state was rejected', error);
      if (error instanceof Failure && error.code === 'device_untrusted') return;
      // Who has to compare which device the cabin says itself, and others have no say at all.
      if (omemoManager.getDecryptLock(message) || !this.cabin.isHere(from)) return;
      showToast(errorText(new Failure('film_not_checked')), { topic: 'film' });
    }
  }

  /** Plays a link for all, straight from its server. */
  async open(link: string): Promise<void> {
    const url = safeWatchUrl(link);
    if (!url) throw new Failure('film_link_broken');
    this.wanted.add(url);
    // Whose clock counts is found out meanwhile.
    this.cabin.findLeader().catch(() => {});
    const durationMs = isAesgcmUrl(url) ? 0 : await measureLink(url);
    await this.show({ url, title: UNTITLED, mime: '', durationMs });
  }

  async openFile(file: File): Promise<void> {
    const uploading = new AbortController();
    const { signal } = uploading;
    this.uploading?.abort();
    this.uploading = uploading;
    const tell = (percent: number) => {
      if (!signal.aborted) useFilm.setState({ upload: { name: file.name, percent } });
    };
    tell(0);
    this.cabin.findLeader().catch(() => {});
    try {
      const film = await uploadFilm(file, signal, tell);
      signal.throwIfAborted();
      await this.show({ ...film, title: film.title || UNTITLED });
    } catch (error) {
      if (!signal.aborted) throw error;
      // Whoever has cancelled it knows.
      if (signal.reason instanceof Failure) throw signal.reason;
    } finally {
      // Whoever has aborted it may show another one already.
      if (!signal.aborted) useFilm.setState({ upload: null });
    }
  }

  cancelUpload(): void {
    this.uploading?.abort();
    useFilm.setState({ upload: null });
  }

  pause(): Promise<void> {
    return this.change({ do: 'pause' });
  }

  resume(): Promise<void> {
    return this.change({ do: 'resume' });
  }

  seek(positionMs: number): Promise<void> {
    return this.change({ do: 'seek', positionMs });
  }

  /** From its beginning, also out of a pause. */
  async replay(): Promise<void> {
    await this.seek(0);
    if (this.sync.state?.paused) await this.resume();
  }

  close(): Promise<void> {
    return this.change({ do: 'close' });
  }

  /** The user wants to see it, wherever it lies. */
  want(url: string): void {
    this.wanted.add(url);
  }

  isWanted(url: string): boolean {
    return this.wanted.has(url);
  }

  mayFetch(url: string, by: string): boolean {
    return this.isWanted(url) || isKnownServer(url, this.cabin.personOf(by) ?? '');
  }

  private showState(): void {
    const { state } = this.sync;
    // Another film has begun: it shouldn't be cut off by this one.
    const isNew = state && state.url !== useFilm.getState().state?.url;
    if (isNew && state.by !== this.cabin.ownNick) this.cancelUpload();
    useFilm.setState({ state, ...(isNew && { isLeft: false }) });
  }

  private async show(film: FilmToOpen): Promise<void> {
    // Without a line the film begins here at least.
    const makeRoom = this.cabin.findLeader().then(() => this.around.quiet());
    await makeRoom.catch((error) => appLog.info('room', '[watch] nobody leads', error));
    if (!this.life.signal.aborted) await told(this.sync.open(film));
  }

  private change(action: Parameters<FilmSync['change']>[0]): Promise<void> {
    return told(this.sync.change(action));
  }

  private follow(): void {
    const { isHeard } = this.cabin;
    if (isHeard && !this.wasHeard) {
      this.sync.ask().catch((error) => appLog.info('room', '[watch] req', error));
    }
    this.wasHeard = isHeard;
    this.sync.follow();
  }

  private async send(message: WatchMessage): Promise<void> {
    if (message.kind === 'watch-req') return requestWatchState(this.room);
    const { signal } = this.life;
    await sendWatchState(this.room, message, signal).catch((error) => {
      const isAlone = error instanceof Failure && error.code === 'members_unapproved';
      if (isAlone || signal.aborted) return;
      appLog.warn('room', '[watch] encrypted state was not sent', error);
      throw error;
    });
  }
}

/** The user sees the change, and hears that nobody else does. */
async function told(change: Promise<void>): Promise<void> {
  await change.catch(() => {
    throw new Failure('film_not_told');
  });
}
