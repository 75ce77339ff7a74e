import { create } from 'zustand';
import type { WatchState } from './state';

/** What has become of the film's file on this device. */
export type FilmFile =
  | { at: 'fetching' }
  /** 0 while nobody knows how long it is. */
  | { at: 'ready'; durationMs: number }
  /** It lies on a stranger's server, which is only asked when the user says so. */
  | { at: 'unasked' }
  | { at: 'failed'; text: string };

/** The film of the open cabin, as screens show it. Where it is they ask `readPosition()`. */
interface FilmView {
  readonly state: WatchState | null;
  /** null while nobody looks. */
  readonly file: FilmFile | null;
  /** The user has turned away from it. */
  readonly isLeft: boolean;
  /** It runs in a small window of its own. */
  readonly isFloating: boolean;
  /** The user's own file, on its way to the others. */
  readonly upload: { readonly name: string; readonly percent: number } | null;
}

export const NO_FILM: FilmView = {
  ...{ state: null, file: null, isLeft: false, isFloating: false, upload: null },
};

export const useFilm = create<FilmView>()(() => NO_FILM);
