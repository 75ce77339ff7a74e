import { isFuture, serverNow } from '../../chats/server-clock';
import { newStanzaId } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { Failure } from '../../platform/failure';
import { applyChange } from '../receiving/apply-change';
import { absenceFrom, notInRoom } from '../rooms/standing';
import { textOutbox } from './outbox';
import type { MessageChange } from './payloads';
import { sendTarget } from './send-target';

const ID_PREFIXES = { edit: 'ed', retract: 'rt', react: 'rx' } as const;

/**
 * Changes a message for everybody, as soon as that is possible. Here it shows at once; only what is
 * deleted stays until the server has been told. Fails outside of the room.
 */
export function sendChange(peer: BareJid, change: MessageChange): void {
  const { jid: author } = useSession.getState();
  if (!author) throw new Failure('logged_out');
  const absence = sendTarget(peer).isGroup && absenceFrom(peer);
  if (absence) throw notInRoom(absence);
  const id = newStanzaId(ID_PREFIXES[change.kind]);
  const at = timeOf(peer, author, change);
  textOutbox().enqueue({ id, to: peer, body: '', ts: at, change });
  if (change.kind !== 'retract') applyChange({ id, peer, author, at, change });
  void textOutbox().flush();
}

/** The clocks of two devices differ by seconds, and a new choice comes after the one that it replaces. */
function timeOf(peer: BareJid, author: BareJid, { kind, targetId }: MessageChange): number {
  const now = serverNow();
  const { reactedAt } = useSession.getState().findMessage(peer, targetId) ?? {};
  const last = (kind === 'react' && reactedAt?.[author]) || 0;
  return isFuture(last) ? now : Math.max(now, last + 1);
}
