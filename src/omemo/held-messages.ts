import type { XmlElement } from '../chats/stanza';
import { type BareJid, bareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { runSteps } from '../platform/steps';
import { senderInRoom } from '../session/room-sender';
import type { Login, Surroundings } from './login';
import { omemoPlan } from './plan';

const MAX_HELD = 40;

export type HeldMessages = ReturnType<typeof createHeldMessages>;

/** Room messages that wait until the room tells who stands behind their sender's nick. */
export function createHeldMessages(
  login: Login,
  { resolveMucOccupantJid }: Pick<Surroundings, 'resolveMucOccupantJid'>,
) {
  const held = new Map<string, XmlElement>();

  /** The person who sent a room message; null while nobody knows. */
  function realSenderJid(stanza: XmlElement): BareJid | null {
    const person = senderInRoom(stanza, resolveMucOccupantJid);
    const room = bareJid(stanza.attrs.from ?? '');
    return person?.includes('@') && person !== room ? person : null;
  }

  return {
    realSenderJid,

    holdMucStanza(stanza: XmlElement): void {
      const { from, id = held.size } = stanza.attrs;
      // Ids are no secret: one person's message must not push out another's.
      held.set(`${from} ${id}`, stanza);
      for (const oldest of held.keys()) {
        if (held.size <= MAX_HELD) break;
        held.delete(oldest);
      }
      appLog.info('omemo', 'MUC decrypt deferred – sender JID unknown', { from });
    },

    /** Opens the messages whose senders are known by now. */
    async retryPendingMucDecrypt(): Promise<void> {
      for (const [id, stanza] of [...held]) {
        if (login.isOver) return;
        if (!realSenderJid(stanza)) continue;
        held.delete(id);
        await runSteps(omemoPlan.senderNamed, stanza);
      }
    },
  };
}
