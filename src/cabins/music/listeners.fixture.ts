// For tests only: people who hear the same music, each in a page with a clock of its own.
import { isAboutMusic, type MusicMessage, type MusicTrack } from './state';

const CLICK_MS = 500;
/** A song that begins a little late isn't without its beginning. */
export const FIRST_CLICK_MS = 150;
/** What a song needs from the server. */
const FETCH_MS = 1000;
const RATE = 48_000;

/** Hears when something clicks after a silence, by the clock of the machine. */
const EAR = `registerProcessor('ear', class extends AudioWorkletProcessor {
  loudAt = -1;
  ahead = Infinity;
  constructor() {
    super();
    // Its time stands still while the output rests.
    this.port.onmessage = () => { this.ahead = Infinity; };
  }
  process([[sound]]) {
    // Sound is made in bursts, and the first wave of each tells the time best.
    this.ahead = Math.min(this.ahead + 0.0001, Date.now() - currentTime * 1000);
    sound?.forEach((wave, index) => {
      if (Math.abs(wave) < 0.2) return;
      const at = currentTime + index / sampleRate;
      if (at - this.loudAt > 0.2) this.port.postMessage(at * 1000 + this.ahead);
      this.loudAt = at;
    });
    return true;
  }
});`;

export type Page = Window & typeof globalThis;

interface Person {
  /** By how many milliseconds the clock is wrong. */
  ahead: number;
  /** How long a message takes to the server. */
  latency?: number;
}

export interface Listener {
  nick: string;
  page: Page;
  lead: import('../lead/lead').Lead;
  sync: import('./sync').MusicSync;
  player: import('./player').MusicPlayer;
  /** When clicks were heard. */
  clicks: number[];
  remove(): void;
}

export async function openListeners(people: readonly Person[]): Promise<Listener[]> {
  const listeners = new Map<string, Listener & { latency: number }>();
  for (const [index, { ahead, latency = 20 }] of people.entries()) {
    const nick = `listener ${index}`;
    const frame = document.body.appendChild(document.createElement('iframe'));
    const page = frame.contentWindow as Page;
    const { timeOrigin } = page.performance;
    Object.defineProperty(page.performance, 'timeOrigin', { value: timeOrigin + ahead });
    const clicks = listenTo(page);
    const { fetch } = page;
    page.fetch = async (...request) => {
      await new Promise((resolve) => setTimeout(resolve, FETCH_MS));
      return fetch(...request);
    };
    const { Lead } = await load<typeof import('../lead/lead')>(page, '../lead/lead.ts');
    const { MusicSync } = await load<typeof import('./sync')>(page, './sync.ts');
    const { MusicPlayer } = await load<typeof import('./player')>(page, './player.ts');
    const { playAlong } = await load<typeof import('./play-along')>(page, './play-along.ts');
    const { steadyNow } = await load<typeof import('../lead/clock')>(page, '../lead/clock.ts');
    const life = new page.AbortController();
    const player = new MusicPlayer(life.signal, () => {});
    const follow = () => playAlong(sync.state, lead, player);
    const send = async (message: MusicMessage, to?: string) => {
      for (const [other, { lead: theirs, sync: received, latency: rest }] of listeners) {
        if (other === nick || (to && other !== to)) continue;
        setTimeout(() => {
          if (message.kind === 'state') received.take(message, nick);
          else if (!isAboutMusic(message)) theirs.take(message, nick);
        }, latency + rest);
      }
    };
    const lead = new Lead(
      {
        ...{ send, ownNick: () => nick, newId: () => crypto.randomUUID(), now: steadyNow },
        seats: () => [...listeners.keys()].map((seat) => ({ nick: seat, isDesktop: true })),
      },
      life.signal,
    );
    const needs = { send, onChange: () => follow(), now: steadyNow };
    const sync = new MusicSync(needs, lead, life.signal);
    const timer = setInterval(follow, 1000);
    const remove = () => {
      clearInterval(timer);
      life.abort();
      frame.remove();
    };
    listeners.set(nick, { nick, page, lead, sync, player, clicks, latency, remove });
  }
  return [...listeners.values()];
}

/** A song that clicks twice a second. */
export function makeClicks(seconds: number): MusicTrack {
  const second = new Int16Array(RATE);
  for (let at = FIRST_CLICK_MS; at < 1000; at += CLICK_MS) {
    const sample = (at * RATE) / 1000;
    second.fill(20_000, sample, sample + 24);
  }
  const bytes = second.byteLength * seconds;
  const head = [
    ...['RIFF', 36 + bytes, 'WAVE', 'fmt ', 16, 0x1_0001, RATE, RATE * 2, 0x10_0002],
    ...['data', bytes],
  ].map((part) => (typeof part === 'string' ? part : new Uint32Array([part])));
  const sound = Array.from({ length: seconds }, () => second);
  const url = URL.createObjectURL(new Blob([...head, ...sound], { type: 'audio/wav' }));
  const durationMs = seconds * 1000;
  return { id: `${seconds} s`, url, title: 'Clicks', artist: '', durationMs, by: 'listener 0' };
}

/** The largest distance between what both have heard since then, while both were listening. */
export function largestDistance(a: Listener, b: Listener, since = 0): number {
  const from = Math.max(since, (b.clicks[0] ?? 0) - CLICK_MS / 2);
  const until = (b.clicks.at(-1) ?? 0) + CLICK_MS / 2;
  const distances = a.clicks
    .filter((click) => click > from && click < until)
    .map((click) => Math.min(...b.clicks.map((other) => Math.abs(other - click))));
  return distances.length > 0 ? Math.max(...distances) : Number.POSITIVE_INFINITY;
}

/** A page has modules of its own. */
export function load<Module>(page: Page, path: string): Promise<Module> {
  const importThere = new page.Function('address', 'return import(address)');
  return importThere(new URL(path, import.meta.url).href);
}

function listenTo(page: Page): number[] {
  const clicks: number[] = [];
  const module = URL.createObjectURL(new Blob([EAR], { type: 'text/javascript' }));
  page.AudioContext = class extends page.AudioContext {
    private readonly way = new page.GainNode(this);

    constructor(options?: AudioContextOptions) {
      super(options);
      this.way.connect(super.destination);
      void this.audioWorklet.addModule(module).then(() => {
        const ear = new page.AudioWorkletNode(this, 'ear');
        ear.port.onmessage = ({ data }) => clicks.push(data);
        this.addEventListener('statechange', () => ear.port.postMessage('changed'));
        this.way.connect(ear).connect(super.destination);
      });
    }

    override get destination() {
      return (this.way ?? super.destination) as unknown as AudioDestinationNode;
    }
  };
  return clicks;
}
