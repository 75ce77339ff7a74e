import type { BridgeMember } from '../common/bridge';

/** The name of a bridge member's own channel between page and host. */
export function bridgeChannel(name: BridgeMember): string {
  return `bridge:${name}`;
}

/** A page's answer to the request to write everything. */
export const FLUSH_DONE = 'bridge-flush-done';
