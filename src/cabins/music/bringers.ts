import { parseYandexMusicLink } from './links';
import type { MusicNews } from './state';

interface Brought {
  readonly by: string;
  readonly url: string;
  readonly title: string;
}

const MOST = 500;

/**
 * Who has brought which song, or wished for it, as far as they have said so here themselves. Only the
 * leader tells what stands in the queue, and could put any words into anybody's mouth.
 */
export function createBringers() {
  const known = new Set<string>();

  function note(brought: Brought): void {
    known.add(keyOf(brought));
    const [oldest = ''] = known;
    if (known.size > MOST) known.delete(oldest);
  }

  return {
    note,

    noteRequest(request: MusicNews, by: string): void {
      if (request.kind === 'wish') note({ ...request.wish, by });
      if (request.kind !== 'cmd') return;
      const { track, url = '', title } = request.cmd;
      const link = parseYandexMusicLink(url);
      if (track) note({ ...track, by });
      else if (link) note({ url: link.url, title: title || link.title, by });
    },

    /** The nick of whoever has brought it; empty when only the leader says so. */
    bringerOf: (brought: Brought): string => (known.has(keyOf(brought)) ? brought.by : ''),
  };
}

const keyOf = ({ by, url, title }: Brought): string => JSON.stringify([by, url, title]);
