/*
 * Recognises links to music, videos and streams of known services and finds the item they name.
 * The host picks a row of the table, and the row's function reads the id from the path or the
 * query. Those functions may return nothing or an empty string; `recogniseShareLink` makes null of
 * both.
 */
import type { SharedItem } from './types';

interface ShareLinkService {
  readonly hosts: readonly string[];
  readonly kind: SharedItem['kind'];
  /** What the link leads to; nothing where it doesn't say. */
  readonly itemId: (url: URL) => string | null | undefined;
}

/**
 * Built while the module loads, using functions from further down. That works because function
 * declarations are hoisted; as constants they would not be ready yet.
 */
const SHARE_LINK_SERVICES: readonly ShareLinkService[] = [
  { hosts: ['music.yandex.ru', 'music.yandex.com'], kind: 'music', itemId: afterTrack },
  { hosts: ['open.spotify.com'], kind: 'music', itemId: afterTrack },
  { hosts: ['music.apple.com'], kind: 'music', itemId: parameter('i') },
  {
    hosts: ['soundcloud.com', 'on.soundcloud.com'],
    kind: 'music',
    // Artist and title: `/somebody/song/more` gives `somebody/song`.
    itemId: (url) => segments(url).slice(0, 2).join('/'),
  },
  { hosts: ['vk.com'], kind: 'music', itemId: (url) => parameter('z')(url) ?? wholePath(url) },
  { hosts: ['music.youtube.com'], kind: 'video', itemId: parameter('v') },
  { hosts: ['www.youtube.com'], kind: 'video', itemId: parameter('v') },
  { hosts: ['youtu.be'], kind: 'video', itemId: wholePath },
  { hosts: ['www.twitch.tv', 'm.twitch.tv'], kind: 'stream', itemId: (url) => segments(url)[0] },
  { hosts: ['kick.com'], kind: 'stream', itemId: (url) => segments(url)[0] },
];

/** What a service's «Поделиться» gives; null for any other text. */
export function recogniseShareLink(text: string): SharedItem | null {
  // `URL.parse` gives null for text that is no URL, where the constructor would throw.
  const url = URL.parse(text.trim());
  if (url?.protocol !== 'https:') return null;
  // Compares whole host names, so a subdomain has to be listed to be accepted.
  const service = SHARE_LINK_SERVICES.find(({ hosts }) => hosts.includes(url.hostname));
  if (!service) return null;
  return { kind: service.kind, url: url.href, itemId: service.itemId(url) || null };
}

function segments({ pathname }: URL): string[] {
  // The filter drops the empty pieces that leading, doubled or trailing slashes leave.
  return pathname.split('/').filter(Boolean);
}

function afterTrack(url: URL): string | undefined {
  const parts = segments(url);
  const place = parts.indexOf('track');
  // `/album/12/track/34` gives 34; where nothing follows `track`, the result is undefined.
  return place < 0 ? undefined : parts[place + 1];
}

function wholePath({ pathname }: URL): string {
  return pathname.slice(1);
}

/**
 * Returns the reader rather than a value, so that a row can name its parameter; the reader gives
 * null where the link lacks it.
 */
function parameter(name: string) {
  return ({ searchParams }: URL) => searchParams.get(name);
}
