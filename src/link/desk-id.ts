import { detectPlatform } from '../platform/detect';
import { canCaptureScreen } from '../platform/services';
import { storedText } from '../platform/stored-text';

/** The nine digits under which a device can be reached. */
export type DeskId = string & { readonly brand: 'DeskId' };

/** A computer can show its screen and be worked on; a browser on one can't. */
export type LinkKind = 'windows' | 'android' | 'web';

export interface LinkCapabilities {
  readonly screen: boolean;
  readonly control: boolean;
  /** Whoever has the PIN comes in without anybody at the computer. */
  readonly unattended: boolean;
}

const KEY = 'orvanta.link.deskId';
const DIGITS = 9;

/** As people write it, with blanks or dashes; null for anything else. */
export function normalizeDeskId(text: string): DeskId | null {
  const digits = text.replace(/[\s-]/g, '');
  return /^\d{9}$/.test(digits) ? (digits as DeskId) : null;
}

export function formatDeskId(id: string): string {
  return normalizeDeskId(id)?.replace(/\d{3}(?=\d)/g, '$& ') ?? id;
}

/** Of this device, whoever is logged in; null where nothing can be stored. */
export function getLinkDeskId(): DeskId | null {
  const known = normalizeDeskId(storedText.read(KEY) ?? '');
  if (known) return known;
  const id = randomDigits(DIGITS) as DeskId;
  storedText.write(KEY, id);
  return storedText.read(KEY) === id ? id : null;
}

export function ownLinkKind(): LinkKind {
  const platform = detectPlatform();
  return platform === 'desktop' ? 'windows' : platform;
}

export function isLinkKind(value: unknown): value is LinkKind {
  return value === 'windows' || value === 'android' || value === 'web';
}

/** `isOpen`: the user lets in whoever has the PIN. */
export function linkCapabilities(kind: LinkKind, isOpen: boolean): LinkCapabilities {
  const control = kind === 'windows';
  return { control, screen: control && canCaptureScreen(), unattended: control && isOpen };
}

/** Never begins with 0. */
export function randomDigits(count: number): string {
  const bytes = crypto.getRandomValues(new Uint8Array(count));
  const digits = Array.from(bytes, (byte, index) => (index === 0 ? 1 + (byte % 9) : byte % 10));
  return digits.join('');
}
