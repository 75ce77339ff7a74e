import { useSyncExternalStore } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useCabin } from '../calls/group/cabin-state';
import { useRoomCall } from '../calls/group/manager';
import { useChatPrefs } from '../chats/chat-prefs';
import { useLive } from '../chats/live-rooms';
import { useSession } from '../chats/store';
import { useRoomStandings } from '../messaging/rooms/standing';
import { useSettings } from '../platform/settings';
import { useCabins, useWayIn } from './directory/state';
import { useOpenCabin } from './session/state';
import { useGuestVoices } from './voice/prefs';

/** All that has a say in what people read of cabins. */
const STORES = [
  ...[useSession, useChatPrefs, useSettings, useLive],
  ...[useCabin, useRoomCall, useCabins, useWayIn, useOpenCabin, useRoomStandings],
  useGuestVoices,
];

/** What several stores say together. The component draws anew only when that is something else. */
export function useFacts<Value>(read: () => Value): Value {
  const keep = useShallow(read);
  return useSyncExternalStore(follow, () => keep(undefined));
}

function follow(update: () => void): () => void {
  const stops = STORES.map((store) => store.subscribe(update));
  return () => {
    for (const stop of stops) stop();
  };
}
