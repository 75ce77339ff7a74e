import { perAccount } from '../../chats/account';
import { serverNow } from '../../chats/server-clock';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { showToast } from '../../kit/toast';
import { syncPointAtStart } from './sync-point';

/** No server forgets sooner, so after a shorter absence nothing is missing. */
const SHORTEST_KEPT_MS = 6 * 24 * 60 * 60_000;

/** While this device was away, a server may have dropped something that came between these times. */
interface Gap {
  from: number;
  until: number;
}

/** One for all people, and one for each room, which has an archive of its own. */
const gaps = perAccount(
  ({ record }) =>
    (room?: BareJid) =>
      record('orvanta.gap.v1:', readGap, room),
);

/** An archive no longer has what this device had last, and begins with something later. */
export function noteGap(room: BareJid | undefined, from: number, until = serverNow()): void {
  // Where nobody writes, the last message is gone although the device was never away.
  const { lastTs = serverNow() } = syncPointAtStart();
  const gap = gaps()(room);
  // A line that breaks before all is fetched brings the same question again.
  if (gap.read()?.from === from) return;
  if (until <= from || serverNow() - lastTs < SHORTEST_KEPT_MS) return;
  gap.write({ from, until });
  const text =
    'Это устройство было выключено дольше, чем сервер хранит сообщения: часть из них могла сюда не дойти. ' +
    'Возьмите их с другого вашего устройства: Параметры → Шифрование.';
  showToast(text, { sticky: true, topic: 'gap' });
}

export function gapIn(room: BareJid | undefined): Gap | null {
  return gaps()(room).read();
}

/** Whether a message follows one from before the gap, so that nothing has filled that since. */
export function isBehindGap(
  { ts }: ChatMessage,
  before: ChatMessage | undefined,
  gap: Gap | null,
): boolean {
  return gap !== null && before !== undefined && before.ts <= gap.from && ts >= gap.until;
}

function readGap(stored: unknown): Gap | null {
  const { from, until } = isRecord(stored) ? stored : {};
  return typeof from === 'number' && typeof until === 'number' ? { from, until } : null;
}
