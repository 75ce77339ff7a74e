import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useSession } from '../chats/store';
import { createRecovery } from './recovery';

let life: AbortController;
const restart = vi.fn(async () => {});
const onLost = vi.fn();
beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  life = new AbortController();
});
afterEach(() => {
  life.abort();
  vi.useRealTimers();
  useSession.setState({ conn: 'idle' });
});

const comeOnline = () => useSession.setState({ conn: 'online' });

/** Of a call whose path has just failed, or gone without the browser's noticing. */
function startRecovery(isSilent = false) {
  const tell = createRecovery({
    role: 'responder',
    life: life.signal,
    log: () => {},
    isSilent: () => isSilent,
    restart,
    onConnected: () => {},
    onInterrupted: () => {},
    onLost,
  });
  tell('connected');
  if (!isSilent) tell('failed');
  return tell;
}

it.each([
  { when: 'the network stays away', find: () => {}, lostAfterMs: 30_000 },
  { when: 'the own line comes back late', find: comeOnline, lostAfterMs: 45_000 },
  {
    when: 'the other side is heard late',
    find: (tell: ReturnType<typeof startRecovery>) => tell('connecting'),
    lostAfterMs: 45_000,
  },
])('gives a call up in time when $when', ({ find, lostAfterMs }) => {
  const tell = startRecovery();
  vi.advanceTimersByTime(29_000);
  find(tell);
  vi.advanceTimersByTime(lostAfterMs - 29_001);
  expect(onLost).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  const error = `Связь не восстановилась за ${lostAfterMs / 1000} с`;
  expect(onLost).toHaveBeenCalledWith(error, lostAfterMs);
});

it('disturbs no search that has only just reached the other side, or come from there', async () => {
  comeOnline();
  const tell = startRecovery();
  await vi.advanceTimersByTimeAsync(1_000);
  tell('connecting');
  tell('disconnected');
  await vi.advanceTimersByTimeAsync(7_999);
  expect(restart).not.toHaveBeenCalled();

  const slowly = () => new Promise<void>((resolve) => setTimeout(resolve, 6_000));
  restart.mockImplementationOnce(slowly);
  await vi.advanceTimersByTimeAsync(1);
  expect(restart).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(13_999);
  expect(restart).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(restart).toHaveBeenCalledTimes(2);
});

it('looks for a new path with the new line to the server, before the browser has missed the old one', () => {
  startRecovery(true);
  comeOnline();
  expect(restart).toHaveBeenCalledOnce();
});
