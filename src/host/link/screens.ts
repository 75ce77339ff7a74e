import type { DesktopCapturerSource, Display } from 'electron';

type Source = Pick<DesktopCapturerSource, 'id' | 'display_id'>;

/** The display that a source of the kind "screen" shows. */
export function displayOf<Shown extends Pick<Display, 'id'>>(
  source: Source,
  sources: readonly Source[],
  displays: readonly Shown[],
): Shown | null {
  // Some versions leave the name of the display out. On Windows the number in a source's own id is
  // only a place in a list, elsewhere it is that name.
  const name = source.display_id || /^screen:(\d+):/.exec(source.id)?.[1];
  const named = displays.find(({ id }) => String(id) === name);
  if (named) return named;
  const [only = null] = displays;
  return sources.length === 1 && displays.length === 1 ? only : null;
}
