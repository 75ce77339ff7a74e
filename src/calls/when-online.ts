import { useSession } from '../chats/store';
import { kickReconnect } from '../session/connection';

const RETRY_MS = 500;

/** Somebody waits on the other side, so the line to the server is tried more often than else. */
export async function whenOnline(life: AbortSignal): Promise<void> {
  while (useSession.getState().conn !== 'online') {
    kickReconnect('call');
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    life.throwIfAborted();
  }
}
