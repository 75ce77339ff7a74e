import { randomBase36 } from './stanza';

const MARK = /·[0-9a-z]{4}$/;

/**
 * All devices of a person have one name in a room. One that takes part in the room's call needs a name
 * of its own, which nobody is meant to read.
 */
export function makeDeviceNick(shared: string): string {
  return `${shared}·${randomBase36(4)}`;
}

/** Whether this is the name of one device, which takes part in something there. */
export function isDeviceNick(nick: string): boolean {
  return MARK.test(nick);
}

export function sharedNick(nick: string): string {
  return nick.replace(MARK, '');
}
