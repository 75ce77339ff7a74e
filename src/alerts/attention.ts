import { isNativeAndroid } from '../bridge/mobile';
import { perAccount, whileLoggedIn } from '../chats/account';
import { distinctName } from '../chats/chat-name';
import { useChatPrefs } from '../chats/chat-prefs';
import { findContact } from '../chats/contact-list';
import { conversationKey } from '../chats/conversation';
import { FROM_REFUSED } from '../chats/preview';
import { readableText } from '../chats/readable-text';
import { senderName } from '../chats/sender-name';
import { useSession } from '../chats/store';
import type { ChatMessage } from '../chats/types';
import { isNeighbour, isUnanswered } from '../chats/unanswered';
import { type BareJid, jidLocal } from '../common/jid';
import { cutText, oneLine } from '../common/text';
import { appLog } from '../platform/log';
import { clearChatNotification, notifyIncomingMessage } from './local-notifications';
import {
  closeDesktopNotification,
  flashWindow,
  notificationsEnabled,
  showDesktopNotification,
} from './notifications';
import { playMessageSound, soundEnabled } from './sounds';

/** One chat draws attention no more often than this, whatever comes. */
const NOTIFY_THROTTLE_MS = 30_000;
const LONGEST_TEXT = 120;
/** A phone shows only some twenty notices of an app, and those of the family must be among them. */
const MOST_STRANGERS = 10;
/** Of one chat, on a phone. */
const MOST_LINES = 6;
const WITHOUT_TEXT = 'Новое сообщение';

const drawn = perAccount(() => ({
  /** When each chat did it last, on the page's own clock. */
  lastAlertAt: new Map<string, number>(),
  lastSoundAt: Number.NEGATIVE_INFINITY,
  /** Chats with a notification that nobody has answered. */
  shown: new Set<BareJid>(),
}));

// A notification goes when its chat is read, here or on another device, and with the account.
whileLoggedIn(({ jid }) => {
  const { shown } = drawn();
  const stop = useSession.subscribe(({ contacts, messages }, before) => {
    if (shown.size === 0) return;
    if (contacts !== before.contacts)
      takeBack(shown, (peer) => !findContact(contacts, peer)?.unread);
    if (!isNativeAndroid() || messages === before.messages) return;
    for (const peer of shown) {
      const chat = conversationKey(jid, peer);
      const [list, older] = [messages[chat], before.messages[chat]];
      if (list !== older && countDeleted(list) > countDeleted(older)) hideDeleted(peer);
    }
  });
  return () => {
    stop();
    takeBack(shown, () => true);
  };
});

/** Sound, notification and flashing for a new message, as its chat and the settings allow. */
export function drawAttention(
  peer: BareJid,
  message: ChatMessage,
  { isMissed = false } = {},
): void {
  const { lastAlertAt, lastSoundAt, shown } = drawn();
  const { isMuted, get } = useChatPrefs.getState();
  if (isMuted(peer)) {
    const { muteUntil } = get(peer);
    appLog.info('ui', 'incoming muted - silence sound/toast/flash', { peer, muteUntil });
    return;
  }
  // Anybody can write, under many addresses. Each is heard once until the user looks at the chat.
  const isLike = (other: BareJid) => isNeighbour(other) === isNeighbour(peer);
  const isEnough = () =>
    [...shown].filter((other) => isLike(other) && isFromStranger(other)).length >= MOST_STRANGERS;
  if (isFromStranger(peer) && (lastAlertAt.has(peer) || isEnough())) return;
  const now = performance.now();
  const sinceLastMs = now - (lastAlertAt.get(peer) ?? Number.NEGATIVE_INFINITY);
  const isBurst = sinceLastMs < NOTIFY_THROTTLE_MS;
  // What came in a whole night is one piece of news.
  const mayRing = !isBurst && (!isMissed || now - lastSoundAt >= NOTIFY_THROTTLE_MS);
  if (!isBurst) lastAlertAt.set(peer, now);
  if (mayRing) drawn().lastSoundAt = now;
  const title = chatTitle(peer);
  if (isNativeAndroid()) {
    shown.add(peer);
    // The notice itself knows when to ring, except for that piece of news.
    const isSilent = !soundEnabled() || (isMissed && !mayRing);
    const showing = notificationsEnabled()
      ? notifyIncomingMessage({ from: peer, fromName: title, lines: unreadTexts(peer), isSilent })
      : Promise.resolve(false);
    void showing.then((isShown) => !isShown && mayRing && playMessageSound());
    return;
  }
  // While it rang, a call has taken the place of whatever told of this chat.
  if (isBurst && !message.callEvent) {
    appLog.debug('ui', 'notify suppressed by burst throttle', { peer, sinceLastMs });
    return;
  }
  if (mayRing) playMessageSound();
  shown.add(peer);
  void showDesktopNotification({ title, body: notificationText(message), peerJid: peer });
  flashWindow();
  appLog.info('ui', 'incoming message notify', { peer, isMissed });
}

/** The same for news that is no message, and only while the user looks elsewhere. */
export function announce(chat: BareJid, title: string, text: string): void {
  if (useChatPrefs.getState().isMuted(chat)) return;
  const body = cutText(oneLine(text), LONGEST_TEXT);
  if (isNativeAndroid()) {
    const notice = { from: chat, fromName: title, lines: [body], isSilent: !soundEnabled() };
    if (notificationsEnabled()) void notifyIncomingMessage(notice);
  } else if (!document.hasFocus()) {
    playMessageSound();
    void showDesktopNotification({ title, body, peerJid: chat });
    flashWindow();
  }
}

/** The user knows it by now. */
export function closeAnnouncement(chat: BareJid): void {
  closeDesktopNotification(chat);
  clearChatNotification(chat);
}

/** The user has read a chat: whatever comes after that is news again. */
export function onChatOpened(jid: BareJid): void {
  useSession.getState().markRead(jid);
  drawn().lastAlertAt.delete(jid);
  // It may be older than this page.
  clearChatNotification(jid);
}

/** The user is in the chat, if not at its end yet. */
export function closeNotices(jid: BareJid): void {
  if (drawn().shown.has(jid)) takeBack(drawn().shown, (peer) => peer === jid);
}

function countDeleted(list: readonly ChatMessage[] = []): number {
  return list.filter(({ retracted }) => retracted).length;
}

/** A notice stays on a locked phone for hours; what its sender has deleted doesn't. */
function hideDeleted(peer: BareJid): void {
  const lines = unreadTexts(peer);
  if (lines.length === 0) clearChatNotification(peer);
  else void notifyIncomingMessage({ from: peer, fromName: chatTitle(peer), lines, isSilent: true });
}

function takeBack(shown: Set<BareJid>, isOver: (peer: BareJid) => boolean): void {
  for (const peer of [...shown].filter(isOver)) {
    shown.delete(peer);
    closeAnnouncement(peer);
  }
  if (shown.size === 0) flashWindow(false);
}

function isFromStranger(peer: BareJid): boolean {
  const contact = findContact(useSession.getState().contacts, peer);
  return contact !== undefined && isUnanswered(contact);
}

function chatTitle(peer: BareJid): string {
  const { contacts, jid } = useSession.getState();
  const contact = findContact(contacts, peer) ?? { jid: peer, name: jidLocal(peer) };
  return oneLine(distinctName(useChatPrefs.getState().displayName(contact, jid), peer));
}

function unreadTexts(peer: BareJid): string[] {
  return useSession.getState().unreadWith(peer).slice(-MOST_LINES).map(notificationText);
}

function notificationText(message: ChatMessage): string {
  const words = message.isFromRefused ? FROM_REFUSED : readableText(message);
  const text = message.omemoError ? '' : oneLine(words);
  if (!text) return WITHOUT_TEXT;
  const author = oneLine(senderName(message, useSession.getState().contacts));
  return cutText(author ? `${author}: ${text}` : text, LONGEST_TEXT);
}
