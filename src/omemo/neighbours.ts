import type { XmlElement } from '../chats/stanza';

/** The step-by-step record of an operation that people can look up and copy. */
export interface ProcessJournal {
  beginProcess(id: string, title: string): void;
  noteProcessStep(
    id: string,
    kind: 'info' | 'ok' | 'warn' | 'error',
    text: string,
    detail?: string,
  ): void;
  finishProcess(id: string, ok: boolean): void;
}

interface OmemoNeighbours {
  journal: ProcessJournal;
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
  journal: { beginProcess() {}, noteProcessStep() {}, finishProcess() {} },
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
