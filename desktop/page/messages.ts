/** From the preload script's world to the host. */
export type PageMessage =
  | { kind: 'invoke'; id: number; channel: string; args: unknown[] }
  | { kind: 'send'; channel: string; args: unknown[] }
  /** The page wants to leave for another address and stays until the host has decided. */
  | { kind: 'leave'; url: string }
  /** The window may have been focused, resized, minimised or restored. */
  | { kind: 'window'; isFocused: boolean };

/** The way back. */
export type HostMessage =
  | { kind: 'reply'; id: number; value?: unknown; error?: string }
  | { kind: 'event'; channel: string; args: unknown[] };

/** On this channel a page asks for a capture of the display. */
export const DISPLAY_REQUEST = 'display-request';
export interface DisplayRequest {
  videoRequested: boolean;
  audioRequested: boolean;
  userGesture: boolean;
}
/** What the page gets in place of a capture. */
export interface DisplayPicture {
  url: string;
  /** With what the computer plays. */
  hasSound: boolean;
}

/** The function through which the preload script's world reaches the host. */
export const HOST_BINDING = '__host';
/** The function there that takes what the host says. */
export const HOST_LISTENER = '__fromHost';
