import type { XmlElement } from '../../chats/stanza';
import { bareJid, jidResource } from '../../common/jid';
import { musicRoomManager } from '../session/manager';
import { decodeMusicMessage, MUSIC_NS } from './wire';

/** Takes what somebody in the open cabin says of its music. */
export function takeMusic(message: XmlElement): void {
  const { from = '' } = message.attrs;
  const { music } = musicRoomManager;
  const element = message.getChild('music', MUSIC_NS);
  const said = element && decodeMusicMessage(element);
  if (said && music?.room === bareJid(from)) music.take(said, jidResource(from));
}
