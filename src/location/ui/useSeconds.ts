import { useEffect, useState } from 'react';

const TICK_MS = 5000;

/** The time, and again every few seconds: what is said of it grows old. */
export function useSeconds(clock: () => number): number {
  const [now, setNow] = useState(clock);
  useEffect(() => {
    const timer = setInterval(() => setNow(clock()), TICK_MS);
    return () => clearInterval(timer);
  }, [clock]);
  return now;
}
