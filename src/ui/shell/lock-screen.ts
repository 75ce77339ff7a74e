import { create } from 'zustand';
import { currentCall } from '../../platform/current-call';
import { lockScreen } from '../../platform/lock-screen';

const LOCKSCREEN_IDLE_EXIT_MS = 25_000;

/** Whether the phone shows the app over its lock screen, where nothing but a call may be seen. */
export const useLockScreen = create(() => ({ isLocked: false, hasCall: false }));

/** Shows the call alone while the phone is locked, and gives the lock screen back afterwards. */
export function followLockScreen(): () => void {
  const { getState, setState } = useLockScreen;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** The chats come back only when nobody can see them over the lock screen any more. */
  async function leave(): Promise<void> {
    await lockScreen.exit();
    await check();
  }

  async function check(): Promise<void> {
    const isLocked = await lockScreen.isOver();
    setState({ isLocked });
    clearTimeout(timer);
    if (isLocked)
      timer = setTimeout(() => getState().hasCall || void leave(), LOCKSCREEN_IDLE_EXIT_MS);
  }

  function noteCall(): void {
    const hasCall = currentCall.isPresent();
    setState({ hasCall });
    if (!hasCall && getState().isLocked) void leave();
  }

  const recheck = () => void check();
  window.addEventListener('orvanta-call-intent', recheck);
  // A call brings the app over the lock screen with the chat that was open last.
  document.addEventListener('visibilitychange', recheck);
  const stopCall = currentCall.onChange(noteCall);
  void check();
  return () => {
    clearTimeout(timer);
    stopCall();
    window.removeEventListener('orvanta-call-intent', recheck);
    document.removeEventListener('visibilitychange', recheck);
  };
}
