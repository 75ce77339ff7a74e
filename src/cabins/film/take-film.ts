import type { XmlElement } from '../../chats/stanza';
import { bareJid, jidResource } from '../../common/jid';
import { musicRoomManager } from '../session/manager';
import { CABIN_WATCH_NS, decodeWatchMessage } from './wire';

/** Takes what somebody in the open cabin says of its film. */
export function takeFilm(message: XmlElement): void {
  const { from = '' } = message.attrs;
  const { film } = musicRoomManager;
  const element = message.getChildElements().find(({ attrs }) => attrs.xmlns === CABIN_WATCH_NS);
  const said = element && decodeWatchMessage(element, jidResource(from));
  if (said && film?.room === bareJid(from)) film.take(said, jidResource(from));
}
