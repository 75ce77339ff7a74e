import { create } from 'zustand';
import { currentCall } from '../../calls/current-call';
import { lockScreen } from '../../platform/lock-screen';

const LOCKSCREEN_IDLE_EXIT_MS = 25_000;

/** Whether the phone shows the app over its lock screen, where nothing but a call may be seen. */
export const useLockScreen = create(() => ({ isLocked: false, hasCall: false }));

/** Shows the call alone while the phone is locked, and gives the lock screen back afterwards. */
export function followLockScreen(): () => void {
  const { getState, setState } = useLockScreen;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function leave(): void {
    lockScreen.exit();
    setState({ isLocked: false });
  }

  async function check(): Promise<void> {
    const isLocked = await lockScreen.isOver();
    setState({ isLocked });
    clearTimeout(timer);
    if (isLocked) timer = setTimeout(() => getState().hasCall || leave(), LOCKSCREEN_IDLE_EXIT_MS);
  }

  function noteCall(): void {
    const hasCall = currentCall.isPresent();
    setState({ hasCall });
    if (!hasCall && getState().isLocked) leave();
  }

  const onIntent = () => void check();
  window.addEventListener('orvanta-call-intent', onIntent);
  const stopCall = currentCall.onChange(noteCall);
  void check();
  return () => {
    clearTimeout(timer);
    stopCall();
    window.removeEventListener('orvanta-call-intent', onIntent);
  };
}
