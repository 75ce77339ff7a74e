/**
 * What screens need of Link. They draw what the stores hold and call the functions here:
 *
 * - `useLinkSession` (state.ts) is the one session of this device: its `phase`, who the `peer` is (say
 *   `chatName(peer)`), and a `note` in words. `linkSessionView(session)` says what lies over all
 *   screens for it: the request with "Принять" and "Отказать", the plaque, the window, or nothing.
 * - `useDeskState` (state.ts) is what the two exchange: the chat, the microphones.
 * - `useLinkBook` (book.ts) holds the devices of the user's people; `findLinkDevice(devices, jid)`
 *   picks the one that a press on a name means.
 * - desk-id.ts has this device's number, kind and abilities, own-pin.ts and pin.ts its PIN.
 * - After a change of the PIN or of `linkOpen` call `announceLinkCard()`, so that others know.
 *
 * Nothing here throws: what can't be done comes back as a text for a toast, and null is success. The
 * sound and the notification of a request come by themselves.
 */
import type { BareJid } from '../common/jid';

const NOT_YET = 'Нет сети';

/** The person's computer, or, where none is known, any device. With a PIN nobody has to accept. */
export function startLinkWith(_jid: BareJid, _pin = ''): string | null {
  return NOT_YET;
}

export function startLinkByNumber(_number: string, _pin: string): string | null {
  return NOT_YET;
}

export function acceptLinkSession(): string | null {
  return NOT_YET;
}

/** "Отказать": the caller reads that they weren't let in. */
export function denyLinkSession(): void {}

/** In phase "ask": the same once more. */
export function retryLinkSession(): string | null {
  return NOT_YET;
}

/** Ends whatever goes on; resolves once the other side knows, or can't be told. */
export async function endLinkSession(): Promise<void> {}

/** Tells the user's people what this device is and whether its PIN opens it. */
export async function announceLinkCard(): Promise<void> {}

export async function setDeskMic(_isOn: boolean): Promise<string | null> {
  return NOT_YET;
}

export function sendDeskChat(_text: string): string | null {
  return NOT_YET;
}
