import type { XmlElement } from '../../chats/stanza';
import { bareJid, jidResource } from '../../common/jid';
import { MUSIC_NS } from '../lead/wire';
import { musicRoomManager } from '../session/manager';
import { isAboutMusic } from './state';
import { decodeMusicMessage } from './wire';

/** Takes what somebody in the open cabin says of its music, or of who leads there. */
export function takeMusic(message: XmlElement): void {
  const { from = '' } = message.attrs;
  const { cabin, music } = musicRoomManager;
  const element = message.getChild('music', MUSIC_NS);
  const said = element && decodeMusicMessage(element);
  const nick = jidResource(from);
  if (!said || cabin?.room !== bareJid(from) || !cabin.hasSay(nick)) return;
  if (isAboutMusic(said)) music?.take(said, nick);
  else cabin.lead.take(said, nick);
}
