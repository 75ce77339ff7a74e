import { newStanzaId, xml } from '../chats/stanza';
import { bytesToBase64 } from '../common/bytes';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { writeKeyTransport } from './envelope';
import type { Login, OperationGuard, Surroundings } from './login';
import type { Publication } from './publication';
import type { Device } from './recipients';
import type { Sessions } from './sessions';

const TRANSPORT_KEY_BYTES = 32;

/**
 * Begins a new session with a device, and takes the other side along: from its next message on, each
 * can open what the other writes. Sessions that both begin at once open side by side.
 */
export function createSessionRepair(
  login: Login,
  { keys }: Pick<Surroundings, 'keys'>,
  { sessions, publication }: { sessions: Sessions; publication: Publication },
) {
  /** A message without any text, which only carries the new session. */
  async function encryptKeyTransport({ jid, deviceId }: Device) {
    const bytes = crypto.getRandomValues(new Uint8Array(TRANSPORT_KEY_BYTES));
    const keyB64 = bytesToBase64(bytes);
    const { body, prekey } = await keys.workerEncryptKey(login.account, jid, deviceId, keyB64);
    return writeKeyTransport(login.deviceId ?? 0, { deviceId, body, isPreKey: prekey });
  }

  return async function repairSession(device: Device, guard: OperationGuard): Promise<void> {
    const { jid, deviceId } = device;
    const isBuilt = await sessions.refreshSession(jid, deviceId);
    guard.check();
    if (!isBuilt) {
      const [reason = 'причина неизвестна'] = sessions.errorsOf([device]);
      throw new Failure('session_not_built', reason.replace(/\.$/, ''));
    }
    const transport = await encryptKeyTransport(device);
    guard.check();
    const id = newStanzaId('omkr');
    const message = xml('message', { type: 'chat', to: jid, id }, transport);
    login.ownTransports.add(id);
    const isTaken = guard.client?.isTaken(message);
    await guard.client?.send(message);
    if (!(await isTaken)) throw new Failure('line_lost');
    // Perhaps it was broken because others find wrong keys of this device.
    publication.publishAgain();
    appLog.marker('OMEMO_REPAIR', { jid, deviceId });
  };
}
