import { useEffect, useRef, useState } from 'react';
import { showError } from '../../kit/toast';
import { errorText } from '../../platform/failure';

/** Something that takes its time and can fail, with what the dialog shows of it. */
export function useWork() {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  /** Whether it has succeeded. */
  async function run(work: () => Promise<void>): Promise<boolean> {
    setError('');
    setBusy(true);
    try {
      await work();
      return true;
    } catch (failure) {
      // The user may have closed the dialog meanwhile.
      if (isShown.current) setError(errorText(failure));
      else showError(failure);
      return false;
    } finally {
      setBusy(false);
    }
  }

  return { isBusy, error, setError, run };
}
