import type { ComponentType } from 'react';
import type { ScreenId, ServiceId } from '../../services/registry';

interface PassportProps {
  displayName: string;
  domain: string;
  jid: string;
  onLogout: () => void;
  onSettings: () => void;
}

/**
 * The places that other features fill; `src/app` hands them over at start. An empty place isn't
 * shown, and neither is any button that would lead there.
 */
export interface ShellSlots {
  // Screens of the main area.
  passport: ComponentType<PassportProps>;
  services: ComponentType<{ onOpen: (id: ServiceId | 'rooms' | 'map') => void }>;
  /** The frame of a service's page. Which services have one stands in `servicePages`. */
  service: ComponentType<{ id: ServiceId; onBack: () => void }>;
  servicePages: readonly ServiceId[];
  cabins: ComponentType<{ onBack: () => void }>;
  /** Replaces the login screen for people without an account. */
  guest: ComponentType;

  // Parts of the frame.
  /** The current cabin in the navigation. */
  cabinWidget: ComponentType<{ onOpenCabin: () => void }>;
  /** The assistant's button in the title bar. */
  assistantLauncher: ComponentType;

  // Parts of the open chat.
  geoButton: ComponentType<{ peer: string }>;
  callButtons: ComponentType<{ peerJid: string }>;

  // Dialogs and windows beside the screens.
  settingsDialog: ComponentType;
  /** Whatever else opens by itself: banners, questions, windows of group calls. */
  companions: readonly ComponentType[];
  contactDevices: ComponentType<{ jid: string; name: string; onClose: () => void }>;

  // Neighbours that the shell asks or tells.
  call: {
    /** Draws the running call, minimised or not, and nothing without one. */
    Window: ComponentType;
    isPresent: () => boolean;
    isInFront: () => boolean;
    minimize: () => void;
    onChange: (listener: () => void) => () => void;
  };
  /** The phone's lock screen, over which a call may show the app. */
  lockScreen: { isOver: () => Promise<boolean>; exit: () => void };
  /** Loads the next older page; false when there is none, or none for now. */
  loadOlderHistory: (jid: string) => Promise<boolean>;
  openCabinView: () => void;
  openPeopleMap: () => void;
  openGeo: (jid: string) => void;
}

const slots: Partial<ShellSlots> = {};

export const shellSlots: Readonly<Partial<ShellSlots>> = slots;

/** Only before the first drawing: a place that is filled later shows nothing. */
export function provideShellSlots(filled: Partial<ShellSlots>): void {
  Object.assign(slots, filled);
}

/** Whether a screen has something to show. */
export function hasScreen(screen: ScreenId): boolean {
  switch (screen) {
    case 'chats':
      return true;
    case 'passport':
      return shellSlots.passport !== undefined;
    case 'services':
      return shellSlots.services !== undefined;
    case 'rooms':
      return shellSlots.cabins !== undefined;
    default:
      return shellSlots.service !== undefined && Boolean(shellSlots.servicePages?.includes(screen));
  }
}
