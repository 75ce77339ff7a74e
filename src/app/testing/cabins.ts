// For tests only: what a person does in cabins.

export { inviteToRoom, revokeRoomAccess } from '../../cabins/directory/access';
export { rememberRoom } from '../../cabins/directory/catalog';
export { cabinDirectory } from '../../cabins/directory/directory';
export { kickFromCabin, sendMuteRequest } from '../../cabins/directory/moderation';
export { cabinName, knownCabins } from '../../cabins/directory/names';
export { musicRoomManager } from '../../cabins/session/manager';
export { useOpenCabin } from '../../cabins/session/state';

/** What the page says at its edge. */
export function toasts(): string[] {
  return [...document.querySelectorAll('.toast-text')].map(({ textContent }) => textContent ?? '');
}
