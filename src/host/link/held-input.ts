import type { LinkInputEvent } from '../../common/bridge';

/** One order to the process that moves pointer and keys, in the system's own pixels. */
export type InputOrder =
  | { op: 'move'; x: number; y: number; b: 0 }
  | { op: 'click'; x: number; y: number; b: ButtonAction }
  | Extract<LinkInputEvent, { op: 'key' }>;

/** Left button down and up, right button down and up. */
export type ButtonAction = Extract<LinkInputEvent, { op: 'click' }>['b'];

/** Knows which buttons and keys are down, so that none stays so. */
export function createHeldInput() {
  /** What lets go of each, in the order in which they went down. */
  const down = new Map<string, InputOrder>();
  /** The same of all that has ever been pressed. */
  const pressed = new Map<string, InputOrder>();

  return {
    note(order: InputOrder): void {
      const release = releaseOf(order);
      if (release) {
        down.set(nameOf(release), release);
        pressed.set(nameOf(release), release);
      } else {
        down.delete(nameOf(order));
      }
    },

    /** Whether it lets go of something that is down. */
    isRelease: (order: InputOrder) => !releaseOf(order) && down.has(nameOf(order)),

    takeReleases(): InputOrder[] {
      const releases = buttonsFirst(down);
      down.clear();
      return releases;
    },

    /** For when nobody knows how much was carried out: a release may have been lost, too. */
    takeAllReleases(): InputOrder[] {
      const releases = buttonsFirst(pressed);
      down.clear();
      pressed.clear();
      return releases;
    },
  };
}

/** What is dragged with a key held is dropped as that key says. */
function buttonsFirst(releases: Map<string, InputOrder>): InputOrder[] {
  const isKey = ({ op }: InputOrder) => Number(op === 'key');
  return [...releases.values()].sort((a, b) => isKey(a) - isKey(b));
}

/** Null for what presses nothing. */
function releaseOf(order: InputOrder): InputOrder | null {
  if (order.op === 'key') return order.down ? { ...order, down: false } : null;
  if (order.b === 1) return { ...order, b: 2 };
  return order.b === 3 ? { ...order, b: 4 } : null;
}

/** A press is known by what lets go of it. */
function nameOf(release: InputOrder): string {
  return release.op === 'key' ? `key ${release.vk}` : `button ${release.b}`;
}
