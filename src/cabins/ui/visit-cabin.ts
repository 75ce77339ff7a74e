/*
 * Asks for the rooms view, joins the cabin unless it is open already, and then leads into it.
 */
import type { BareJid } from '../../common/jid';
import { cabinDirectory } from '../directory/directory';
import { useOpenCabin } from '../session/state';
import { attempt } from './attempt';
import { type CabinPanel, openCabinView } from './open-cabin-view';

/** Leads into a cabin from anywhere else. */
export async function visitCabin(room: BareJid, panel?: CabinPanel): Promise<void> {
  const isThere = () => useOpenCabin.getState().cabin?.room === room;
  window.dispatchEvent(new Event('orvanta-open-rooms'));
  await attempt(() => isThere() || cabinDirectory.join(room));
  // Asked again after the wait: if another cabin or none is open now, nothing is shown.
  if (isThere()) openCabinView(panel);
}
