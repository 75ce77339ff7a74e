import { useSyncExternalStore } from 'react';
import { motionReduced } from '../motion';

/** Whether nothing may move, also when the user or the system changes it. */
export function useReducedMotion(): boolean {
  return useSyncExternalStore(watchMotion, motionReduced);
}

function watchMotion(report: () => void): () => void {
  const system = matchMedia('(prefers-reduced-motion: reduce)');
  const setting = new MutationObserver(report);
  system.addEventListener('change', report);
  setting.observe(document.documentElement, { attributeFilter: ['data-motion'] });
  return () => {
    system.removeEventListener('change', report);
    setting.disconnect();
  };
}
