import { isNativeAndroid, phonePlugin } from '../bridge/mobile';
import type { MessageNotice } from '../bridge/phone-plugins';
import { perAccount, whileLoggedIn } from '../chats/account';
import { type BareJid, bareJid, jidLocal } from '../common/jid';
import { cutText } from '../common/text';
import { appInBackground } from '../platform/app-cover';

/** What the user hears of and can switch off in the system's own settings, one by one. */
const MESSAGES = 'ruredazidar-messages-v3';
const QUIET_MESSAGES = 'ruredazidar-messages-quiet';
/** For whoever rings without the app's own service. */
export const CALLS_CHANNEL = 'ruredazidar-calls-v3';
const CHANNELS = [
  {
    id: MESSAGES,
    name: 'Сообщения',
    description: 'Новые сообщения в чатах',
    importance: 4,
  },
  {
    id: QUIET_MESSAGES,
    name: 'Сообщения без звука',
    description: 'Продолжение разговора, о котором телефон уже сообщил',
    importance: 2,
  },
  {
    id: CALLS_CHANNEL,
    name: 'Звонки',
    description: 'Входящие звонки',
    importance: 5,
  },
] as const;
/** The system never changes a channel, so other settings need another one. */
const OLD_CHANNELS = ['ruredazidar-messages', 'ruredazidar-messages-v2', 'ruredazidar-calls-v2'];

const CHAT_SOUND_GAP_MS = 60_000;
const LONGEST_LINE = 80;
/** Those of chats. */
const FIRST_ID = 100_000;
const IDS = 800_000;

interface IncomingMessage {
  /** The person or the room. */
  from: string;
  fromName?: string;
  /** What is unread of the chat, the newest last. */
  lines: readonly string[];
  isSilent?: boolean;
}

interface ChatNotice {
  lastSoundAt: number;
}

const notices = perAccount(() => new Map<BareJid, ChatNotice>());

// Notices go when their reader comes, and with the account. They may be older than this page.
whileLoggedIn(() => {
  const shown = notices();
  const onVisible = async () => {
    if (!(await appInBackground())) await resetPendingNotifications(shown);
  };
  void onVisible();
  document.addEventListener('visibilitychange', onVisible);
  return () => {
    document.removeEventListener('visibilitychange', onVisible);
    phonePlugin('LocalNotifications')
      ?.removeAllDeliveredNotifications()
      .catch(() => {});
    for (const peer of shown.keys()) nativeHideMessage(peer);
  };
});

/** Whether notices reach the user of this phone as it is now. */
export async function areNoticesAllowed(): Promise<boolean> {
  const system = phonePlugin('LocalNotifications');
  if (!system) return false;
  const { display } = await system.checkPermissions().catch(() => ({ display: 'denied' }));
  return display === 'granted';
}

/** Whether the phone shows notices, after its user was asked where that is still open. */
export async function initLocalNotifications(): Promise<boolean> {
  const system = phonePlugin('LocalNotifications');
  if (!system) return false;
  try {
    const { display } = await system.requestPermissions();
    if (display !== 'granted') return false;
    for (const id of OLD_CHANNELS) await system.deleteChannel({ id }).catch(() => {});
    for (const channel of CHANNELS) {
      await system.createChannel({ ...channel, visibility: 1, vibration: true });
    }
    return true;
  } catch (error) {
    console.error('[localNotif] init failed', error);
    return false;
  }
}

/**
 * Shows what is unread to whoever isn't looking at the app. A chat has one notice, which rings once a
 * minute. false when there is none.
 */
export async function notifyIncomingMessage(message: IncomingMessage): Promise<boolean> {
  if (!isNativeAndroid()) return false;
  const { from, fromName, lines, isSilent = false } = message;
  const peer = bareJid(from);
  const notice = notices().get(peer) ?? { lastSoundAt: 0 };
  notices().set(peer, notice);
  const isMissed = await appInBackground();
  // Meanwhile the chat may have been read, here or elsewhere, or the account has gone.
  if (!isMissed || notices().get(peer) !== notice) return false;
  const now = Date.now();
  // The clock may have been set back.
  const ring = !isSilent && Math.abs(now - notice.lastSoundAt) >= CHAT_SOUND_GAP_MS;
  if (ring) notice.lastSoundAt = now;
  const body = lines.length > 1 ? lines.join('\n') : shorten(lines.join());
  return nativeIncomingMessage({ title: fromName || jidLocal(peer), body, peer, ring });
}

/** Shows something at once, wherever the user is. */
export async function nativeIncomingMessage(notice: Omit<MessageNotice, 'id'>): Promise<boolean> {
  const service = phonePlugin('KeepAlive');
  const system = phonePlugin('LocalNotifications');
  const id = chatNotificationId(notice.peer);
  return showByFirst(
    service && (() => service.showMessageNotification({ id, ...notice })),
    system && (() => system.schedule({ notifications: [plainNotice(id, notice)] })),
  );
}

/** What the app's own service refuses, the phone itself may still show. false when nobody does. */
export async function showByFirst(
  ...ways: ((() => Promise<unknown>) | undefined)[]
): Promise<boolean> {
  for (const show of ways) {
    try {
      if (!show) continue;
      await show();
      return true;
    } catch (error) {
      console.error('[localNotif] show failed', error);
    }
  }
  return false;
}

/** What every phone can show. Each takes the one before away, so only its channel can keep it silent. */
function plainNotice(id: number, { title, body, peer, ring }: Omit<MessageNotice, 'id'>) {
  const channelId = ring ? MESSAGES : QUIET_MESSAGES;
  return {
    id,
    title,
    body,
    largeBody: body,
    channelId,
    extra: { peerJid: peer },
    autoCancel: true,
  };
}

/** The chat has been read, on whatever device. */
export function clearChatNotification(peer: BareJid): void {
  notices().delete(peer);
  nativeHideMessage(peer);
}

/**
 * Takes the messages off the screen; the next notice repeats what is still unread. A call may ring by
 * its notice, before the page knows of it.
 */
async function resetPendingNotifications(shown: ReadonlyMap<BareJid, unknown>): Promise<void> {
  for (const peer of shown.keys()) nativeHideMessage(peer);
  try {
    const system = phonePlugin('LocalNotifications');
    const { notifications = [] } = (await system?.getDeliveredNotifications()) ?? {};
    const messages = notifications.filter(({ id }) => id >= FIRST_ID && id < FIRST_ID + IDS);
    if (messages.length > 0)
      await system?.removeDeliveredNotifications({ notifications: messages });
  } catch {
    // The user can still wipe them away.
  }
}

function nativeHideMessage(peer: BareJid): void {
  const id = chatNotificationId(peer);
  phonePlugin('LocalNotifications')
    ?.cancel({ notifications: [{ id }] })
    .catch(() => {});
  phonePlugin('KeepAlive')
    ?.hideMessageNotification({ id })
    .catch(() => {});
}

/** The same in every run, so that a notice of the last one can be found. */
function chatNotificationId(peer: string): number {
  let hash = 0;
  for (let at = 0; at < peer.length; at++) hash = (Math.imul(hash, 31) + peer.charCodeAt(at)) | 0;
  return FIRST_ID + (Math.abs(hash) % IDS);
}

function shorten(line: string): string {
  return line.length > LONGEST_LINE ? `${cutText(line, LONGEST_LINE)}…` : line;
}
