import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { musicRoomManager } from '../cabins/session/manager';
import { readLastCrashText } from '../platform/crash-record';
import { ErrorBoundary } from './ErrorBoundary';

function Broken({ error }: { error: Error }): never {
  throw error;
}

it('shows a crash screen in plain words, and remembers what was wrong', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const container = document.createElement('div');
  document.body.append(container);
  const root = createRoot(container);
  const error = new TypeError('x is not a function');
  const endTalk = vi.spyOn(musicRoomManager, 'close');
  root.render(
    <ErrorBoundary>
      <Broken error={error} />
    </ErrorBoundary>,
  );
  await vi.waitFor(() => expect(container.textContent).toContain('Перезапустить'));
  expect(container.textContent).not.toMatch(/[a-z]/i);
  expect(readLastCrashText()).toContain(error.stack ?? '');
  // Nothing on it would stop a shown screen.
  expect(endTalk).toHaveBeenCalled();
  root.unmount();
});

it('answers nothing for a damaged crash record', () => {
  localStorage.setItem('oc_last_error', '{"msg":');
  expect(readLastCrashText()).toBe('');
});
