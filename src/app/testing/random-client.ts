// For tests only: a whole client in a page of its own, driven from outside by `e2e/random-run.mjs`.

import { installSubstitutes } from '../../bridge/bridge';
import { currentAccount } from '../../chats/account';
import { isRoom } from '../../chats/contact-list';
import { isInRoom } from '../../chats/live-rooms';
import { useReadingPlace } from '../../chats/reading-place';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { ensureMamForChat, loadOlderMam } from '../../messaging/archive/chat-pages';
import { isCaughtUp } from '../../messaging/archive/sync-point';
import { openMediaFile } from '../../messaging/files/decrypt-media';
import { moderateMessage } from '../../messaging/sending/message-actions';
import { useTextOutbox } from '../../messaging/sending/outbox';
import { toggleReaction } from '../../messaging/sending/reactions';
import { retryChatMessage } from '../../messaging/sending/send';
import type { TestAccount } from '../../session/testing';
import { followOpenChat } from '../../ui/shell/read-marks';
import * as client from './client';

/** Only among so many people look for a message to change. */
const LAST = 30;
/** Of one chat; more than anybody says here. */
const MOST_PAGES = 100;
const EMOJIS = ['👍', '❤️', '😂'];

type Ask = (member: string, ...args: unknown[]) => Promise<never>;
type Seen = Pick<ChatMessage, 'body' | 'receipt'> & { reactions: string; file?: string };

/** With `ask` the device has a host that keeps its keys and chats; without one it is a browser. */
export function start(ask?: Ask): void {
  const names = ['omemoLoad', 'omemoSave', 'omemoSetAside', 'historyGetAll', 'historyPut'] as const;
  const members = [...names, 'historyDelete'].map((name) => [
    name,
    (...args: unknown[]) => ask?.(name, ...args),
  ]);
  if (ask) installSubstitutes(Object.fromEntries(members));
  // Every device has a user of its own, who looks at the open chat.
  document.hasFocus = () => true;
  client.startClient();
  followOpenChat();
}

export const logIn = (account: TestAccount): Promise<void> => client.logIn(account);
export const makeRoom = (name: string): Promise<BareJid> => client.createMucRoom(name);
export const invite = client.inviteToRoom;

/** The user knows all devices and all members. Says whether the room can be written to. */
export async function approve(people: readonly BareJid[], room?: BareJid): Promise<boolean> {
  for (const person of people) await client.approveDevices(person).catch(() => {});
  if (!room || !client.isMucSendReady(room)) return false;
  client.approveMembers(room);
  return (client.contactOf(room)?.mucMembers?.length ?? 0) >= people.length;
}

/** Does something in a chat, as a person would; `chance` chooses what it is done to. */
export function act(kind: string, chat: BareJid, text: string, chance: number): string {
  useSession.getState().setActive(kind === 'leave' ? null : chat);
  const messages = useSession.getState().messagesWith(chat).slice(-LAST);
  const choose = (isRight: (message: ChatMessage) => boolean) => {
    const right = messages.filter(
      (message) => isRight(message) && !message.retracted && !message.omemoError,
    );
    return right[Math.floor(chance * right.length)];
  };
  const own = choose(({ mine, fileName }) => mine && (kind !== 'edit' || !fileName));
  const any = choose(() => true);
  // No list is drawn here that could tell how far its reader has come. Some leave in the middle.
  const isMiddle = kind === 'read' && chance > 0.5;
  useReadingPlace.setState({ seesNewest: !isMiddle, lastSeen: isMiddle ? any?.id : undefined });
  const isRoom = client.contactOf(chat)?.kind === 'group';
  const failed = (error: unknown) => console.log(`STEP FAILED ${kind} ${error}`);
  if (kind === 'write') {
    client.sendChatMessage(chat, text).catch(failed);
  } else if (kind === 'file') {
    const bytes = new Uint8Array(20_000 + Math.floor(chance * 200_000)).fill(text.length);
    const file = new Blob([text, bytes], { type: 'application/octet-stream' });
    client.sendFileMessage(chat, file, `${text}.bin`).catch(failed);
  } else if (kind === 'react' && any) {
    try {
      toggleReaction(chat, any.id, EMOJIS[Math.floor(chance * 97) % EMOJIS.length] ?? '👍');
    } catch (error) {
      failed(error);
    }
    return any.id;
  } else if (kind === 'edit' && own) {
    client.correctMessage(chat, own.id, text).catch(failed);
    return own.id;
  } else if (kind === 'delete' && own) {
    (isRoom ? moderateMessage : client.retractMessage)(chat, own.id).catch(failed);
    return own.id;
  }
  return '';
}

/**
 * Whether nothing is on its way any more, in either direction. Whoever sees that a text has failed
 * sends it again.
 */
export function isSettled(): boolean {
  const { conn, contacts, messages } = useSession.getState();
  const { phase } = useTextOutbox.getState();
  for (const message of Object.values(messages).flat()) {
    const isFailed = phase[message.id] === 'failed' || message.receipt === 'failed';
    if (message.mine && isFailed) void retryChatMessage(message.id, message.to as BareJid);
  }
  // Before a room is entered, what was missed there has come.
  const isBack = contacts.every((contact) => !isRoom(contact) || isInRoom(contact.jid));
  return conn === 'online' && isCaughtUp() && isBack && Object.keys(phase).length === 0;
}

/** Scrolls up to the first message. */
export async function loadPast(chat: BareJid): Promise<void> {
  await ensureMamForChat(chat);
  for (let page = 1; await loadOlderMam(chat); page++) {
    if (page > MOST_PAGES) throw new Error(`the past of ${chat} has no end`);
  }
}

/** What the user sees in a chat, by message. What was deleted isn't there. */
export async function look(chat: BareJid, withFiles: boolean): Promise<Record<string, Seen>> {
  const seen: Record<string, Seen> = {};
  for (const message of useSession.getState().messagesWith(chat)) {
    const { id, body, receipt, reactions = {}, retracted, mediaUrl, fileName } = message;
    if (retracted) continue;
    const given = Object.entries(reactions).flatMap(([emoji, people]) =>
      people.map((person) => `${person.split('@')[0]} ${emoji}`),
    );
    const file = fileName && withFiles ? await fileText(mediaUrl ?? '') : undefined;
    seen[id] = { body, receipt, reactions: given.sort().join(', '), file };
  }
  return seen;
}

export const unread = (chat: BareJid): number => client.unreadOf({ jid: chat });
export const account = (): BareJid => currentAccount().jid;

async function fileText(link: string): Promise<string> {
  try {
    const file = await openMediaFile(link);
    return `${await file.slice(0, 12).text()} ${file.size}`;
  } catch (error) {
    return String(error);
  }
}
