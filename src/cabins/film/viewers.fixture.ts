// For tests only: people who watch the same film, each in a page with a clock of its own.
import { type Listener, load, openListeners } from '../music/listeners.fixture';
import type { WatchMessage } from './state';

export interface Viewer extends Listener {
  film: import('./sync').FilmSync;
  video: HTMLVideoElement;
  /** How often the picture was set to another place. */
  jumps: number;
  /** Has the film there. */
  look(src: string): void;
}

/** A film of two and a half minutes. */
export const CINEMA = new URL('../../../e2e/fixtures/cinema.webm', import.meta.url).href;

export const FILM = { url: CINEMA, title: 'Film', mime: '', durationMs: 150_000 };

export async function openViewers(
  people: Parameters<typeof openListeners>[0],
): Promise<readonly Viewer[]> {
  const viewers: Viewer[] = [];
  for (const listener of await openListeners(people)) {
    const { nick, page, lead } = listener;
    const { FilmSync } = await load<typeof import('./sync')>(page, '../film/sync.ts');
    const { FilmPlayer } = await load<typeof import('./player')>(page, '../film/player.ts');
    const { steadyNow } = await load<typeof import('../lead/clock')>(page, '../lead/clock.ts');
    const life = new page.AbortController();
    const video = page.document.body.appendChild(page.document.createElement('video'));
    const needs = {
      async send(message: WatchMessage) {
        for (const other of viewers) {
          if (other === viewer) continue;
          setTimeout(() => other.film.take(structuredClone(message)), 60);
        }
      },
      ownNick: () => nick,
      isHere: (other: string) => viewers.some((one) => one.nick === other),
      leader: () => lead.known,
      onChange: () => player?.look(),
      now: steadyNow,
      commonNow: Date.now,
    };
    const film = new FilmSync(needs, life.signal);
    let player: import('./player').FilmPlayer | null = null;
    const timer = setInterval(() => film.follow(), 500);
    const viewer: Viewer = {
      ...{ ...listener, film, video, jumps: 0 },
      look(src) {
        player ??= new FilmPlayer(video, film, life.signal);
        video.src = src;
        player.file = 'ready';
      },
      remove() {
        clearInterval(timer);
        life.abort();
        viewers.splice(viewers.indexOf(viewer), 1);
        listener.remove();
      },
    };
    video.onseeking = () => {
      if (!video.paused) viewer.jumps += 1;
    };
    viewers.push(viewer);
  }
  return [...viewers];
}

/** How far the players are apart at this moment, in milliseconds. */
export function apart(viewers: readonly Viewer[]): number {
  const places = viewers.map(({ video }) => video.currentTime * 1000);
  return Math.max(...places) - Math.min(...places);
}
