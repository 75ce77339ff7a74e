import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useSession } from '../chats/store';
import { createRecovery } from './recovery';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  useSession.setState({ conn: 'idle' });
});

const comeOnline = () => useSession.setState({ conn: 'online' });

it.each([
  { when: 'the network stays away', find: () => {}, lostAfterMs: 30_000 },
  { when: 'the own line comes back late', find: comeOnline, lostAfterMs: 45_000 },
  {
    when: 'the other side is heard late',
    find: (tell: (state: RTCPeerConnectionState) => void) => tell('connecting'),
    lostAfterMs: 45_000,
  },
])('gives a call up in time when $when', ({ find, lostAfterMs }) => {
  const life = new AbortController();
  const onLost = vi.fn();
  const tell = createRecovery({
    role: 'initiator',
    life: life.signal,
    log: () => {},
    restart: async () => {},
    onConnected: () => {},
    onInterrupted: () => {},
    onLost,
  });
  tell('connected');
  tell('failed');
  vi.advanceTimersByTime(29_000);
  find(tell);
  vi.advanceTimersByTime(lostAfterMs - 29_001);
  expect(onLost).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(onLost).toHaveBeenCalledWith(`Связь не восстановилась за ${lostAfterMs / 1000} с`);
  life.abort();
});
