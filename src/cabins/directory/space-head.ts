import { create } from 'zustand';
import { perAccount, whileLoggedIn } from '../../chats/account';
import { newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { type BareJid, jidLocal } from '../../common/jid';
import { mucServiceHost } from '../../messaging/rooms/address';
import { Failure, type FailureCode } from '../../platform/failure';
import { requireXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { isOwnCabin } from './invite';

const SPACE_NS = 'urn:orvanta:space:0';
export const MASTER_PASSWORD_MIN = 12;
const MASTER_PASSWORD_MAX = 200;
const LONGEST_ROOM_NAME = 128;
const HEAD_DESTROY_REASON = 'Каюту удалил глава пространства';

const REFUSALS: Partial<Record<StanzaRefusal['condition'], FailureCode>> = {
  'service-unavailable': 'head_unknown_to_server',
  'feature-not-implemented': 'head_unknown_to_server',
  'not-authorized': 'head_password_wrong',
  'resource-constraint': 'head_too_many_tries',
  'policy-violation': 'head_too_many_tries',
  'item-not-found': 'cabin_gone',
  forbidden: 'head_refused',
  'bad-request': 'head_refused',
};

/** Of this run and this account alone: it stands in no storage and in no log. */
const session = perAccount(() => ({ password: '' }));

/** Whether the user has shown that the whole server's cabins are theirs to look after. */
export const useSpaceHead = create<{ isActive: boolean }>()(() => ({ isActive: false }));

whileLoggedIn(() => () => useSpaceHead.setState({ isActive: false }));

/** Fails with words for the user; a session that is there already stays. */
export async function unlockSpaceHead(typed: string): Promise<void> {
  const password = typed.trim();
  if (password.length < MASTER_PASSWORD_MIN) throw new Failure('head_password_short');
  if (password.length > MASTER_PASSWORD_MAX) throw new Failure('head_password_long');
  const head = session();
  await ask('unlock', password);
  if (head !== session()) return;
  head.password = password;
  useSpaceHead.setState({ isActive: true });
}

export function endSpaceHeadSession(): void {
  session().password = '';
  useSpaceHead.setState({ isActive: false });
}

/** Deletes somebody else's cabin for all. */
export async function destroyCabinAsHead(room: BareJid): Promise<void> {
  const { password } = session();
  if (!password) throw new Failure('head_locked');
  if (!isOwnCabin(room) || jidLocal(room).length > LONGEST_ROOM_NAME) {
    throw new Failure('cabin_elsewhere');
  }
  try {
    await ask('destroy', password, room, xml('reason', null, HEAD_DESTROY_REASON));
  } catch (error) {
    // It has been changed since.
    if (error instanceof Failure && error.code === 'head_password_wrong') endSpaceHeadSession();
    throw error;
  }
}

async function ask(
  action: 'unlock' | 'destroy',
  password: string,
  room?: BareJid,
  more?: XmlElement,
): Promise<void> {
  const space = xml(
    'space',
    { xmlns: SPACE_NS, action, room },
    xml('secret', null, password),
    more,
  );
  const iq = xml('iq', { type: 'set', to: mucServiceHost(), id: newStanzaId('head') }, space);
  try {
    await requireXmpp().iqCaller.request(iq);
  } catch (error) {
    if (!(error instanceof StanzaRefusal)) throw error;
    throw new Failure(REFUSALS[error.condition] ?? 'head_unconfirmed');
  }
}
