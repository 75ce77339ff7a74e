import type { ScreenShareChoice } from '../calls/ui/screen/screen-mode';
import type { DisplaySource } from '../common/bridge';
import type { CaptureHandle } from '../platform/services';
import { DONE, NOT_ACTIVE, type RoomsResult, refusal } from './result';
import type { RoomsParticipant } from './types';

// These rooms have no network, no storage and no recording. What would need one answers here.

/** What this window records. Nothing opens any of them. */
export const captures: { [kind in CaptureHandle['kind']]?: CaptureHandle } = {};

/** Who else was seen in the open cabin. Nothing tells of anybody. */
export const peers = new Map<string, RoomsParticipant>();

/** A change holds until the page is closed; `failure` tells the user so. */
export async function persistRooms(failure: string): Promise<RoomsResult> {
  return refusal(failure);
}

export async function joinChannel(_channelId: string, _password = ''): Promise<RoomsResult> {
  return NOT_ACTIVE;
}

export async function openProposal(_url: string): Promise<RoomsResult> {
  return NOT_ACTIVE;
}

export async function copyRoomsText(_text: string): Promise<RoomsResult> {
  return NOT_ACTIVE;
}

export async function openMainClient(): Promise<RoomsResult> {
  return NOT_ACTIVE;
}

export async function ensureMicrophone(): Promise<RoomsResult> {
  return captures.microphone ? DONE : NOT_ACTIVE;
}

/** Without a side the chosen camera is meant. */
export async function startCamera(_facing?: 'user' | 'environment'): Promise<RoomsResult> {
  return NOT_ACTIVE;
}

export async function startScreenShare(_choice: ScreenShareChoice): Promise<RoomsResult> {
  return NOT_ACTIVE;
}

/** For the screen picker, which then lets the system ask. */
export async function loadScreenSources(): Promise<DisplaySource[] | null> {
  return null;
}
