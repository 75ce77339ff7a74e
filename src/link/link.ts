/**
 * What screens need of Link. They draw what the stores hold and call the functions here:
 *
 * - `useLinkSession` (state.ts) is the one session of this device: its `phase`, who the `peer` is (say
 *   `chatName(peer)`), and a `note` in words. `linkSessionView(session)` says what lies over all
 *   screens for it: the request with "Принять" and "Отказать", the plaque, the window, or nothing.
 * - `useDeskState` (state.ts) is what the two exchange: the chat, the microphones, a screen and files.
 *   What the user does about the last two stands in desk-actions.ts.
 * - `useLinkBook` (book.ts) holds the devices of the user's people; `findLinkDevice(devices, jid)`
 *   picks the one that a press on a name means.
 * - desk-id.ts has this device's number, kind and abilities, own-pin.ts and pin.ts its PIN.
 * - `announceLinkCard()` tells whoever doesn't know yet what this device is, and whether its PIN opens
 *   it: call it after a change of either.
 *
 * Nothing here throws: what can't be done comes back as a text for a toast, and null is success. The
 * sound and the notification of a request come by themselves.
 */
import { isFriend } from '../calls/controller';
import { perAccount } from '../chats/account';
import type { BareJid } from '../common/jid';
import { canCall } from '../platform/can-call';
import { errorText, Failure } from '../platform/failure';
import { getXmpp } from '../session/runtime';
import { computersOf, findLinkDevice, useLinkBook } from './book';
import { linkDevicesWith } from './cards';
import { getLinkDeskId, normalizeDeskId } from './desk-id';
import { isValidLinkPin } from './pin';
import { callOut, currentTalk, endCurrent, lostPeer } from './session/current';
import { IncomingTalk } from './session/incoming';
import type { Wanted } from './session/outgoing';
import { useLinkSession } from './state';

export { announceLinkCard } from './cards';

const MOST_STARTS = 3;
const STARTS_MS = 60_000;
const NOT_OPEN = 'Канал ещё не открыт';

/** Whoever uses this device next hasn't begun anything yet. */
const starts = perAccount(() => ({ at: [] as readonly number[] }));

/** The person's computer, or, where none is known, any device. With a PIN nobody has to accept. */
export function startLinkWith(person: BareJid, pin = ''): string | null {
  if (!isFriend(person)) return 'Связь только с человеком из списка, не с группой';
  const { devices } = useLinkBook.getState();
  const computers = computersOf(devices, person);
  // The one that has been known longest may have been replaced.
  const ready = computers.filter(
    ({ id, open }) => open && linkDevicesWith([id], person).length > 0,
  );
  const device = findLinkDevice(ready, person) ?? findLinkDevice(computers, person);
  if (!pin || !device) return start({ person, numbers: computers.map(({ id }) => id), pin: '' });
  // Only one of them can have this PIN, and for the others it would be a wrong one.
  return start({ person, numbers: [device.id], pin });
}

export function startLinkByNumber(number: string, pin: string): string | null {
  const id = normalizeDeskId(number);
  if (!id) return 'Номер – это 9 цифр';
  if (id === getLinkDeskId()) return 'Это номер этого устройства';
  if (!isValidLinkPin(pin)) return 'PIN – от 6 до 12 цифр';
  return start({ person: null, numbers: [id], pin });
}

export function acceptLinkSession(): string | null {
  const talk = currentTalk();
  if (!(talk instanceof IncomingTalk)) return 'Некого принимать';
  talk.accept();
  return null;
}

/** "Отказать": the caller reads that they weren't let in. */
export function denyLinkSession(): void {
  const talk = currentTalk();
  if (talk instanceof IncomingTalk) talk.deny();
}

/** In phase "ask": the same once more. */
export function retryLinkSession(): string | null {
  const wanted = lostPeer();
  return wanted ? start(wanted) : 'Повторять нечего';
}

/** Ends whatever goes on; resolves once the other side knows, or can't be told. */
export async function endLinkSession(): Promise<void> {
  await endCurrent();
}

export async function setDeskMic(isOn: boolean): Promise<string | null> {
  return currentTalk()?.setMic(isOn) ?? NOT_OPEN;
}

export function sendDeskChat(text: string): string | null {
  const talk = currentTalk();
  return talk ? talk.write(text) : NOT_OPEN;
}

function start(wanted: Wanted): string | null {
  if (!canCall()) return errorText(new Failure('calls_unsupported'));
  if (!getXmpp()) return 'Нет сети';
  if (!getLinkDeskId()) return 'Номер этого устройства недоступен';
  const talk = currentTalk();
  const { phase, note } = useLinkSession.getState();
  // Whoever waits for an answer may hear of a PIN. Without one it would only ring anew.
  const isShortCut = wanted.pin !== '' && (phase === 'seek' || phase === 'out');
  if (talk && !isShortCut) return note || 'Сеанс уже начат.';
  const now = performance.now();
  const recent = starts().at.filter((at) => now - at < STARTS_MS);
  if (recent.length >= MOST_STARTS) return 'Слишком часто. Подождите минуту';
  starts().at = [...recent, now];
  void talk?.leave();
  callOut(wanted);
  return null;
}
