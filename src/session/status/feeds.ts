import { useEffect } from 'react';
import type { ConnState } from '../../chats/types';
import { useAppStatus } from './store';
import { watchHostUpdates } from './updates';
import { watchWebUpdates } from './web-updates';

/** Used once, by the application's shell: it alone judges whether the device has a network. */
export function useStatusFeeds(conn: ConnState, down: boolean, error: string | null): void {
  useEffect(() => useAppStatus.getState().setNet(conn, down, error), [conn, down, error]);

  useEffect(() => {
    const stops = [watchHostUpdates(), watchWebUpdates()];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
