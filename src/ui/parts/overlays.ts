import { create } from 'zustand';
import type { BareJid } from '../../common/jid';

interface At {
  x: number;
  y: number;
}

/** The menus and dialogs that the shell draws, each with what it is about. */
export interface OverlaySubjects {
  chatMenu: At & { jid: BareJid };
  muteMenu: At & { jid: BareJid };
  folderMenu: At & { jid: BareJid };
  shareContact: { jid: BareJid };
  contactDevices: { jid: BareJid };
  deleteChat: { jid: BareJid };
}

type OverlayName = keyof OverlaySubjects;
type Overlays = { readonly [Name in OverlayName]?: OverlaySubjects[Name] };

/**
 * What is open, at most one of each kind. Escape and Back close the top one, because every menu
 * and dialog takes part in `useEscape`.
 */
export const useOverlays = create<Overlays>()(() => ({}));

export function openOverlay<Name extends OverlayName>(name: Name, subject: OverlaySubjects[Name]) {
  useOverlays.setState({ [name]: subject });
}

export function closeOverlay(name: OverlayName): void {
  useOverlays.setState({ [name]: undefined });
}

/** Signed out: nothing of the last account stays on the screen. */
export function closeAllOverlays(): void {
  useOverlays.setState({}, true);
}
