import { isSealedLink, LONGEST_LINK } from '../sealed-link';

const HOSTS = ['ru', 'com', 'by', 'kz'].map((country) => `music.yandex.${country}`);
const ID = '[1-9]\\d{0,18}';

/** The pages of the music service that can be opened for everybody. */
const PAGES = [
  ['track', new RegExp(`^/(album/${ID}/)?track/${ID}/?$`)],
  ['album', new RegExp(`^/album/${ID}/?$`)],
  [
    'playlist',
    new RegExp(`^/(playlists/[\\da-f-]{36}|users/[\\w.-]{1,64}/playlists/${ID})/?$`, 'i'),
  ],
] as const;

const TITLES = {
  track: 'Трек из Яндекс Музыки',
  album: 'Альбом из Яндекс Музыки',
  playlist: 'Плейлист из Яндекс Музыки',
};

interface ServiceLink {
  url: string;
  /** For one that nobody has named. */
  title: string;
}

/** The link, or nothing when it leads to no song that could be fetched. */
export function safeMusicUrl(text: string): string {
  const url = text.trim();
  const protocol = readUrl(url)?.protocol;
  if (protocol === 'aesgcm:') return isSealedLink(url) ? url : '';
  return protocol === 'https:' || protocol === 'http:' ? url : '';
}

export function parseYandexMusicLink(text: string): ServiceLink | null {
  const url = text.trim();
  const parsed = /\s/.test(url) ? null : readUrl(url);
  if (!parsed) return null;
  const { protocol, username, password, port, hostname, pathname } = parsed;
  const isPlain = protocol === 'https:' && !username && !password && !port;
  const [kind] = PAGES.find(([, pattern]) => pattern.test(pathname)) ?? [];
  if (!isPlain || !HOSTS.includes(hostname) || !kind) return null;
  return { url: `https://${hostname}${pathname}`, title: TITLES[kind] };
}

function readUrl(url: string): URL | null {
  return url.length <= LONGEST_LINK && URL.canParse(url) ? new URL(url) : null;
}
