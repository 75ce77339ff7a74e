import { useEffect, useRef, useState } from 'react';
import { showError } from '../../kit/toast';
import { errorText } from '../../platform/failure';

/** Something that takes its time and can fail, with what the dialog shows of it. */
export function useWork() {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const isShown = useRef(false);
  const running = useRef<AbortController>(undefined);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  /** Whether it has succeeded. */
  async function run(work: (signal: AbortSignal) => Promise<void>): Promise<boolean> {
    const controller = new AbortController();
    running.current = controller;
    setError('');
    setBusy(true);
    try {
      await work(controller.signal);
      return true;
    } catch (failure) {
      if (failure === controller.signal.reason) return false;
      // The user may have closed the dialog meanwhile.
      if (isShown.current) setError(errorText(failure));
      else showError(failure);
      return false;
    } finally {
      setBusy(false);
    }
  }

  /** The user doesn't want to wait for it. */
  const giveUp = () => running.current?.abort();

  return { isBusy, error, setError, run, giveUp };
}
