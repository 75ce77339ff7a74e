import { announce, closeAnnouncement } from '../../alerts/attention';
import { currentAccount, perAccount, whileLoggedIn } from '../../chats/account';
import { chatName } from '../../chats/chat-name';
import type { BareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { oneLine } from '../../common/text';
import { offer } from '../../kit/question';
import { removeToast, showToast } from '../../kit/toast';
import { lastDisplayed, publishDisplayedSync } from '../../messaging/receiving/displayed-sync';
import { runSteps } from '../../platform/steps';
import { cabinsPlan } from '../plan';
import { useOpenCabin } from '../session/state';
import type { RoomInvite } from './invite';
import { isTalkingWith, isTalkMoved } from './moved-talk';

/** An invitation that the user has yet to see. */
type Notice = Pick<RoomInvite, 'room' | 'name' | 'nonce' | 'sender'>;

const notices = perAccount(({ record }) => record('orvanta.cabin.notices.v1:', readNotices));

whileLoggedIn(() =>
  useOpenCabin.subscribe(({ cabin }) => {
    if (cabin) noteSeen(cabin.room);
  }),
);

/** Tells the user of an invitation until they go there or don't want to, on any of their devices. */
export function addNotice({ room, name, nonce, sender }: RoomInvite): void {
  if (useOpenCabin.getState().cabin?.room === room) return;
  const notice = { room, name, nonce, sender };
  notices().write([...othersThan(room), notice]);
  show(notice);
  announce(room, chatName(sender), textOf(notice));
  if (isTalkingWith(sender)) void leadAfterCall(room);
}

/** How many invitations of somebody the user has yet to see. */
export function countNotices(person: BareJid): number {
  return notices()
    .read()
    .filter(({ sender }) => sender === person).length;
}

/** The other one has gone there with the talk. */
async function leadAfterCall(room: BareJid): Promise<void> {
  const { isCurrent } = currentAccount();
  if (!(await isTalkMoved(room)) || !isCurrent() || !noticeOf(room)) return;
  removeToast(topicOf(room));
  const isWanted = await offer('Разговор продолжается в каюте. Войти?', 'Войти');
  if (!isCurrent()) return;
  noteSeen(room);
  if (isWanted) void runSteps(cabinsPlan.cabinWanted, room);
}

/** Shows again what was never answered. */
export function showNotices(): void {
  for (const notice of notices().read()) {
    if (isSeen(notice)) drop(notice.room);
    else show(notice);
  }
}

/** The user has answered the invitation, perhaps on another device. */
export function isSeen({ room, nonce }: Notice): boolean {
  return lastDisplayed(room) === nonce;
}

/** Another device has told what the user has seen there. */
export function dropSeenNotice(room: BareJid): void {
  const notice = noticeOf(room);
  if (notice && isSeen(notice)) drop(room);
}

/** The user is no longer asked in. */
export function dropNotice(room: BareJid): void {
  if (noticeOf(room)) drop(room);
}

function show(notice: Notice): void {
  const { room } = notice;
  showToast(textOf(notice), {
    sticky: true,
    topic: topicOf(room),
    onClose: () => noteSeen(room),
    onPress() {
      noteSeen(room);
      void runSteps(cabinsPlan.cabinWanted, room);
    },
  });
}

function noteSeen(room: BareJid): void {
  const notice = noticeOf(room);
  if (!notice) return;
  drop(room);
  void publishDisplayedSync(room, notice.nonce, { group: true });
}

function drop(room: BareJid): void {
  const others = othersThan(room);
  notices().write(others.length > 0 ? others : null);
  removeToast(topicOf(room));
  closeAnnouncement(room);
}

function textOf({ name }: Notice): string {
  return `Приглашение в каюту «${oneLine(name)}». Откройте Dezad, чтобы войти в разговор.`;
}

function noticeOf(room: BareJid): Notice | undefined {
  return notices()
    .read()
    .find((notice) => notice.room === room);
}

function othersThan(room: BareJid): Notice[] {
  return notices()
    .read()
    .filter((notice) => notice.room !== room);
}

const topicOf = (room: BareJid) => `invitation ${room}`;

function readNotices(stored: unknown): readonly Notice[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter(isNotice);
}

function isNotice(value: unknown): value is Notice {
  return (
    isRecord(value) &&
    [value.room, value.name, value.nonce, value.sender].every((part) => typeof part === 'string')
  );
}
