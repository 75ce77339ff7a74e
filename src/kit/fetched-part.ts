import { type ComponentType, useEffect, useState } from 'react';
import { appLog } from '../platform/log';

type Loader<Props> = () => Promise<ComponentType<Props>>;

const fetched = new WeakMap<object, unknown>();

/**
 * A part of a screen that is fetched when it is first shown; null until then. The screen is whole
 * without it, so it waits for nothing; a part that can't be fetched is tried again at the next
 * opening.
 */
export function useFetchedPart<Props>(load: Loader<Props>): ComponentType<Props> | null {
  const read = () => (fetched.get(load) as ComponentType<Props> | undefined) ?? null;
  const [part, setPart] = useState(read);
  useEffect(() => {
    if (fetched.has(load)) return;
    load().then(
      (loaded) => {
        fetched.set(load, loaded);
        setPart(() => loaded);
      },
      (error) => appLog.warn('app', 'part of a screen not fetched', error),
    );
  }, [load]);
  return part;
}
