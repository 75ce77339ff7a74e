/*
 * Keeps one owner's device list in state and reads it again through the caller's `read` when the
 * owner or the online state changes. The effect and `reload` share a counter, which lets just the
 * newest call write its answer.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useSession } from '../chats/store';
import type { BareJid } from '../common/jid';
import { errorText } from '../platform/failure';
import type { DeviceEntry } from './device-listing';

interface DeviceList {
  devices: readonly DeviceEntry[];
  isLoading: boolean;
  error: string;
}

/** Somebody's devices: read again when the line comes back, and whenever the user wants it. */
export function useDeviceList(owner: BareJid | null, read: () => Promise<DeviceEntry[]>) {
  const [list, setList] = useState<DeviceList>({ devices: [], isLoading: true, error: '' });
  const isOnline = useSession((session) => session.conn === 'online');
  const latest = useRef(0);

  async function reload(): Promise<void> {
    const turn = ++latest.current;
    setList((before) => ({ ...before, isLoading: true, error: '' }));
    // A failure brings no `devices`, so the merge below keeps the former list beside the error
    // text.
    const next = await read().then(
      (devices) => ({ devices, error: '' }),
      (error) => ({ error: errorText(error) }),
    );
    if (turn === latest.current) setList((before) => ({ ...before, ...next, isLoading: false }));
  }

  const start = useEffectEvent(() => void reload());
  // biome-ignore lint/correctness/useExhaustiveDependencies: both make the last answer outdated
  useEffect(() => {
    start();
    return () => {
      // A read begun as turn 1 then finds 2 and is dropped.
      latest.current++;
    };
  }, [owner, isOnline]);
  return { ...list, reload };
}
