import { OWN_RADAR_TARGETS } from '../build';

/** What the radar tries to reach: "https://…" is asked for its page, "tcp://…" only called. */
export interface RadarTarget {
  /** The group, a blank and a short name, as wide as all others. */
  label: string;
  address: string;
}

const LABEL_WIDTH = 12;

/** Sites at home: a network that lets only listed addresses through lets these through. */
const HOME = [target('A ya', 'https://ya.ru/'), target('A vk', 'https://vk.com/')];
const CLOUD = target('W cloud', 'https://api.cloud.yandex.net/endpoints');

const DESKTOP = [
  ...HOME,
  target('B yastatic', 'tcp://yastatic.net:443'),
  target('C cloudflare', 'tcp://1.1.1.1:443'),
  target('C quad9', 'tcp://9.9.9.9:443'),
  target('C wikipedia', 'tcp://www.wikipedia.org:443'),
  target('DNS google', 'tcp://8.8.8.8:53'),
  CLOUD,
];

/** A page can't open plain connections. */
const BROWSER = [
  ...HOME,
  target('B yastatic', 'https://yastatic.net/'),
  target('C gstatic', 'https://www.gstatic.com/generate_204'),
  target('C cloudflare', 'https://www.cloudflare.com/cdn-cgi/trace'),
  CLOUD,
];

const own = OWN_RADAR_TARGETS ? OWN_RADAR_TARGETS.split(',').map(readTarget) : null;

export const RADAR_TARGETS: readonly RadarTarget[] = own ?? DESKTOP;
export const BROWSER_RADAR_TARGETS: readonly RadarTarget[] = own ? forBrowser(own) : BROWSER;

/** The verdict compares home with abroad: where a page can reach none of either, the usual ones stand in. */
export function forBrowser(named: readonly RadarTarget[]): RadarTarget[] {
  const reachable = named.filter(({ address }) => address.startsWith('https:'));
  const missing = ['A ', 'C '].filter((group) => !reachable.some(isOf(group)));
  return [...reachable, ...missing.flatMap((group) => BROWSER.filter(isOf(group)))];
}

function isOf(group: string) {
  return ({ label }: RadarTarget) => label.startsWith(group);
}

/** "A ya=https://ya.ru/" */
function readTarget(entry: string): RadarTarget {
  const [label = '', ...address] = entry.split('=');
  return target(label.trim(), address.join('=').trim());
}

function target(label: string, address: string): RadarTarget {
  return { label: label.slice(0, LABEL_WIDTH).padEnd(LABEL_WIDTH), address };
}
