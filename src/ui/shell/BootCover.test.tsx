import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useSession } from '../../chats/store';
import { initLocalHistory } from '../../messaging/archive/history';
import { BootCover } from './BootCover';

const root = createRoot(document.body.appendChild(document.createElement('div')));
const cover = () => document.querySelector('.boot-cover');

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
  root.unmount();
});

it('leaves once the stored chats are there, and for good', async () => {
  initLocalHistory();
  useSession.getState().setOnline('mama@household.test/desk');
  root.render(<BootCover />);
  await vi.waitFor(() => expect(cover()).not.toBeNull());
  await vi.advanceTimersByTimeAsync(3_000);
  await vi.waitFor(() => expect(cover()?.className).toContain('leaving'));
  await vi.advanceTimersByTimeAsync(400);
  await vi.waitFor(() => expect(cover()).toBeNull());
  await vi.advanceTimersByTimeAsync(10_000);
  await new Promise(requestAnimationFrame);
  expect(cover()).toBeNull();
});
