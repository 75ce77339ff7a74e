import { useEffect, useReducer } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { type RoomsMediaState, type RoomsState, roomsMediaStore, roomsStore } from '../store';

/** These values of the rooms; whoever asks is drawn anew when one of them changes. */
export function useRooms<Key extends keyof RoomsState>(...keys: Key[]): Pick<RoomsState, Key> {
  return useStore(
    roomsStore,
    useShallow((rooms) => pick(rooms, keys)),
  );
}

export function useRoomsMedia<Key extends keyof RoomsMediaState>(...keys: Key[]) {
  return useStore(
    roomsMediaStore,
    useShallow((media) => pick(media, keys)),
  );
}

/** For what the clock changes without any news: draws it anew while `isMoving`. */
export function useTicker(isMoving: boolean, everyMs: number): void {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!isMoving) return;
    const timer = setInterval(redraw, everyMs);
    return () => clearInterval(timer);
  }, [isMoving, everyMs]);
}

function pick<State, Key extends keyof State>(state: State, keys: readonly Key[]) {
  return Object.fromEntries(keys.map((key) => [key, state[key]])) as Pick<State, Key>;
}
