import { musicRoomManager } from '../cabins/session/manager';
import { callController } from '../calls/controller';
import { roomCallManager } from '../calls/group/manager';

/** Nobody hears or sees anything of the user any more. Resolves when the others know. */
export async function leaveCalls(): Promise<void> {
  await Promise.all([callController.abandon(), musicRoomManager.close(), roomCallManager.leave()]);
}
