import { type ReactNode, useEffect } from 'react';
import { storedText } from '../platform/stored-text';

/** Where older versions kept the address of a household server. */
const LEGACY_SERVER_KEY = 'orvanta.channels.server';

/** The frame of the rooms screen; the cabins stand in it. */
export function RoomsScreen({ music }: { music: ReactNode }) {
  useEffect(() => {
    storedText.write(LEGACY_SERVER_KEY, null);
  }, []);
  return <div className="rooms-screen">{music}</div>;
}
