import { callController } from '../../calls/controller';
import { liveRoom, useLive } from '../../chats/live-rooms';
import type { BareJid } from '../../common/jid';

/** So long the other one may take from the call into the cabin. */
const WAY_MS = 30_000;

/** Whether somebody with whom the user is talking asks them into a cabin. */
export function isTalkingWith(person: BareJid): boolean {
  const { peerJid, state } = callController.current ?? {};
  return peerJid === person && state === 'active';
}

/**
 * Resolves once the call is over and somebody talks in the cabin instead; false when it has just
 * ended. For the one who didn't move it looks like any other end.
 */
export async function isTalkMoved(room: BareJid): Promise<boolean> {
  await until(
    (look) => callController.on(look),
    () => !callController.isBusy,
  );
  const isTalk = () => liveRoom(room).callers.size > 0;
  await until((look) => useLive.subscribe(look), isTalk, AbortSignal.timeout(WAY_MS));
  return isTalk();
}

function until(
  follow: (look: () => void) => () => void,
  isTrue: () => boolean,
  limit?: AbortSignal,
): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      if (!isTrue() && !limit?.aborted) return;
      stop();
      resolve();
    };
    const stop = follow(look);
    limit?.addEventListener('abort', look);
    look();
  });
}
