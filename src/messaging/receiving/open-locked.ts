import { isViewed } from '../../alerts/incoming-message';
import { perAccount } from '../../chats/account';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { createQueues } from '../../common/queues';
import { isEveryDeviceChecked } from '../../omemo/devices-to-check';
import { omemoManager } from '../../omemo/manager';
import { appLog } from '../../platform/log';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { readPastAgain } from '../archive/chat-pages';
import { onLocalHistoryReady } from '../archive/history';
import { tellRead } from './read-here';
import { isForApproval, isWithoutKeys, lostText } from './unopened';

type Kind = (message: ChatMessage) => boolean;

/** Which messages may open now, but have not all been fetched again. */
const unfinished = perAccount(() => new Set<Kind>());
const opening = createQueues();
/** By id. Their device may only have been missing on its owner's list, and be let in later. */
const givenUp = perAccount(() => new Set<string>());

const isForApprovedDevice: Kind = ({ id, lock, omemoError }) =>
  isForApproval(lock) || (omemoError === true && givenUp().has(id));

/** Its lock asks for what the user has done already. */
const isForCheckedDevice: Kind = (message) =>
  isForApprovedDevice(message) &&
  message.lock !== 'sent_away' &&
  omemoManager.isReady() &&
  isEveryDeviceChecked(bareJid(message.author ?? message.from));

/** The user has approved a device: opens what waited for that, in every chat. */
export function openApproved(): void {
  open(isForApprovedDevice);
}

/** This device has its keys, perhaps again: opens what had to wait for them, in every chat. */
export function openKeyless(): void {
  open(isWithoutKeys);
}

/** Online step: goes on where the last line broke. */
export function goOnOpening(): void {
  for (const kind of unfinished()) open(kind);
}

function open(kind: Kind): void {
  unfinished().add(kind);
  onLocalHistoryReady(() => void opening.run('chats', () => openChats(kind)));
}

async function openChats(kind: Kind): Promise<void> {
  const kinds = unfinished();
  const { messages } = useSession.getState();
  const waiting = Object.values(messages).flatMap((list) => list.find(kind) ?? []);
  for (const { mine, from, to, ts } of waiting) {
    const peer = bareJid(mine ? to : from);
    try {
      await readPastAgain(peer, ts);
      giveUp(peer, kind === isWithoutKeys ? isWithoutKeys : isForCheckedDevice);
      if (isViewed(peer)) void tellRead(peer);
    } catch (error) {
      appLog.info('msg', 'chat with locked messages not read again', { peer, error });
      // A room that was left keeps its past to itself; everything else may go better next time.
      if (!(error instanceof StanzaRefusal)) return;
    }
  }
  kinds.delete(kind);
}

/** What has not opened with the keys there are was sealed for others, which are gone. */
function giveUp(peer: BareJid, isHopeless: Kind): void {
  const { messagesWith, replaceMessage } = useSession.getState();
  for (const message of messagesWith(peer).filter(isHopeless)) {
    givenUp().add(message.id);
    replaceMessage(peer, message, { ...message, lock: undefined, body: lostText(message.ts) });
  }
}
