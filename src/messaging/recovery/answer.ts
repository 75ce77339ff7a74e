import { perAccount } from '../../chats/account';
import { findContact, isRoom } from '../../chats/contact-list';
import { isHiddenMessage } from '../../chats/hidden-bodies';
import {
  encodeRecoveryContent,
  type RecoveryReplacement,
  type RecoveryRequest,
} from '../../chats/recovery-content';
import { xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { createQueues } from '../../common/queues';
import { omemoManager } from '../../omemo/manager';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { getXmpp } from '../../session/runtime';
import { loadChatHistory } from '../archive/history';
import { whenCaughtUp } from '../archive/sync-point';
import { isWrittenHere, writtenAs } from '../sending/own-message';
import { encodeMessageAction } from '../sending/payloads';
import { latestSentChange } from '../sending/sent-changes';
import { findSentRecord } from '../sending/sent-records';
import { sendAndConfirm } from '../sending/transmit';
import { createRecoveryLimits } from './limits';

/** For each person. Who was away for a night is asked for thousands at once. */
const MAX_DUE = 4096;

const answering = perAccount(() => ({
  limits: createRecoveryLimits(),
  queues: createQueues(),
  /** The ids of the messages that people wait for. */
  due: new Map<BareJid, Set<string>>(),
}));

/** Somebody couldn't open an own message, and gets it once more. */
export function handleRecoveryRequest(person: BareJid, { messageId }: RecoveryRequest): void {
  const { due } = answering();
  const wanted = due.get(person) ?? new Set();
  if (wanted.has(messageId) || wanted.size >= MAX_DUE) return;
  due.set(person, wanted.add(messageId));
  void answerRequests([person]);
}

/** Another device of the account has answered. */
export function noteAnswered(person: BareJid, messageId: string): void {
  answering().due.get(person)?.delete(messageId);
}

/** Online step: answers what the last line left open. */
export async function answerRequests(people?: readonly BareJid[]): Promise<void> {
  // The archive repeats old requests, and tells only later that they have been answered.
  await whenCaughtUp();
  if (!(await omemoManager.whenReady())) return;
  const { due, queues } = answering();
  for (const person of people ?? due.keys()) {
    void queues.run(person, () => answerPerson(person, due));
  }
}

/** Ends early when the line breaks. */
async function answerPerson(person: BareJid, due: Map<BareJid, Set<string>>): Promise<void> {
  const wanted = due.get(person);
  if (!wanted) return;
  for (const messageId of wanted) {
    try {
      if (!(await answer(person, messageId))) return;
    } catch (error) {
      appLog.warn('omemo', 'message not sent again', { person, messageId, error });
    }
    wanted.delete(messageId);
  }
  due.delete(person);
}

/** False when the line broke before the answer was out. */
async function answer(person: BareJid, messageId: string): Promise<boolean> {
  const { limits } = answering();
  const guard = sessionGuard();
  await loadChatHistory(person);
  const isWanted = () => selectRepetition(person, messageId) !== undefined;
  if (!isWanted() || !(await limits.turn(person, messageId))) return true;
  const repetition = selectRepetition(person, messageId);
  if (!repetition) return true;
  const { id, text } = repetition;
  // Like every message, it is sealed only for devices that the user trusts.
  const sealed = await omemoManager.encryptMessage(person, text, { messageId: id });
  const client = getXmpp();
  if (!client || !guard.current()) return false;
  if (!sealed || !isWanted()) return true;
  return sendAndConfirm(client, xml('message', { type: 'chat', to: person, id }, sealed));
}

/** What is sent again for this id, and under which. */
function selectRepetition(
  person: BareJid,
  messageId: string,
): { id: string; text: string } | undefined {
  const message = selectRecoverableMessage(person, messageId);
  if (message) {
    const text = encodeRecoveryContent(replacementOf(message, messageId));
    return { id: `omrep-${crypto.randomUUID()}`, text };
  }
  const change = latestSentChange(person, messageId);
  // What stands in no chat takes away the lock that stands for it only under its own id.
  if (!change) return findSentRecord(person, messageId);
  const { kind, targetId } = change;
  const body = selectRecoverableMessage(person, targetId)?.body;
  if (kind === 'retract') {
    return { id: messageId, text: encodeMessageAction({ v: 1, kind, targetId }) };
  }
  return body === undefined
    ? undefined
    : { id: messageId, text: encodeMessageAction({ v: 1, kind, targetId, body }) };
}

/** The own message to this person that may be sent again. */
function selectRecoverableMessage(person: BareJid, messageId: string): ChatMessage | undefined {
  const { contacts, findMessage } = useSession.getState();
  const message = findMessage(person, messageId);
  if (!message?.mine || isRoom(findContact(contacts, person))) return undefined;
  const { body, receipt, retracted, omemoError, callEvent } = message;
  const hasLeft = receipt !== 'sending' && receipt !== 'failed';
  const isText =
    body !== '' && !retracted && !omemoError && !callEvent && !isHiddenMessage(message);
  return isWrittenHere(message) && hasLeft && isText ? message : undefined;
}

function replacementOf(message: ChatMessage, messageId: string): RecoveryReplacement {
  const { body, file, replyTo } = writtenAs(message);
  return {
    type: 'replacement',
    messageId,
    body,
    media: file && { name: file.name, mime: file.mime, kind: file.kind },
    reply: replyTo && { id: replyTo.id, body: replyTo.body, from: bareJid(replyTo.from) },
  };
}
