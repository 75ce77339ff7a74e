import { sharedNick } from '../../chats/device-nicks';
import type { BareJid } from '../../common/jid';
import { ownValue } from '../../common/record';
import { nickColorFromName } from '../../visuals/nick-colors';

type Colors = Readonly<Record<string, string>> | undefined;

/** The colour of a nick: picked on this device, else announced by its owner, else the name's own. */
export function nickColorOf(
  room: BareJid,
  nick: string,
  picked: Colors,
  announced: string | undefined,
): string {
  return (
    ownValue(picked, nickColorKey(room, nick)) || announced || nickColorFromName(sharedNick(nick))
  );
}

export function nickColorKey(room: BareJid, nick: string): string {
  return `${room.toLowerCase()}|${sharedNick(nick)}`;
}

/** The colours are made for dark looks; a light one darkens them with its text colour. */
export function readableNickColor(color: string): string {
  return `color-mix(in oklab, ${color}, var(--paper) var(--nick-shade, 0%))`;
}
