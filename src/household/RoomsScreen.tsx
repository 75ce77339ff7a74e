import { type ReactNode, useEffect } from 'react';
import { storedText } from '../platform/stored-text';
import './RoomsScreen.css';

const LEGACY_SERVER_KEY = 'orvanta.channels.server';

/** Frames the cabins. */
export function RoomsScreen({ music }: { music: ReactNode }) {
  useEffect(dropLegacyServerKey, []);
  return <div className="rooms-screen">{music}</div>;
}

/** The address of a server that older versions asked for, and nobody reads any more. */
function dropLegacyServerKey(): void {
  storedText.write(LEGACY_SERVER_KEY, null);
}
