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
  /** By the action that lets go. */
  const buttons = new Map<ButtonAction, InputOrder>();
  const keys = new Set<number>();

  return {
    note(order: InputOrder): void {
      if (order.op === 'key') {
        if (order.down) keys.add(order.vk);
        else keys.delete(order.vk);
      } else if (order.b === 1 || order.b === 3) {
        const release = order.b === 1 ? 2 : 4;
        buttons.set(release, { ...order, b: release });
      } else if (order.b !== 0) {
        buttons.delete(order.b);
      }
    },

    /** What lets go of everything, in the order in which it went down. */
    takeReleases(): InputOrder[] {
      const releases: InputOrder[] = [...buttons.values()];
      for (const vk of keys) releases.push({ op: 'key', vk, down: false });
      buttons.clear();
      keys.clear();
      return releases;
    },
  };
}
