import type { XmlElement } from '../chats/stanza';

interface OmemoNeighbours {
  /** Takes in a room message again, now that its sender is known. */
  receiveHeldMessage(stanza: XmlElement): Promise<void>;
  /** Tries the queued texts at once: a device that they waited for is there now, or is trusted. */
  sendWaiting(): void;
  /** Opens the messages that waited for a device to be trusted. */
  openApproved(): void;
  /** Opens the messages that have come while there were no keys. */
  openKeyless(): void;
}

const provided: OmemoNeighbours = {
  receiveHeldMessage: async () => {},
  sendWaiting: () => {},
  openApproved: () => {},
  openKeyless: () => {},
};

/** The features above encryption; `src/app` hands them over at start. */
export const omemoNeighbours: Readonly<OmemoNeighbours> = provided;

export function provideOmemoNeighbours(parts: Partial<OmemoNeighbours>): void {
  Object.assign(provided, parts);
}
