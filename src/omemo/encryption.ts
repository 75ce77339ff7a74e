import type { XmlElement } from '../chats/stanza';
import { bytesToBase64 } from '../common/bytes';
import { sealOmemoPayload } from '../common/omemo-payload';
import { appLog } from '../platform/log';
import { EncryptRefusal } from './encrypt-refusal';
import { type DeviceKey, writeEnvelope } from './envelope';
import type { Login, Surroundings } from './login';
import { payloadCacheAddress } from './payload-address';
import {
  type Addressee,
  type Device,
  type Recipients,
  reachesAll,
  reachesSome,
} from './recipients';
import type { Sessions } from './sessions';
import { WorkerRefusal } from './worker-life';

/** Seals messages. Each either reaches everyone who must be able to read it, or fails. */
export function createEncryption(
  login: Login,
  { keys }: Pick<Surroundings, 'keys'>,
  { recipients, sessions }: { recipients: Recipients; sessions: Sessions },
) {
  /** null when the device can't be written to; that alone doesn't stop the message. */
  async function sealKeyFor(device: Device, keyB64: string): Promise<DeviceKey | null> {
    const { jid, deviceId } = device;
    const seal = async () => {
      const { body, prekey } = await keys.workerEncryptKey(login.account, jid, deviceId, keyB64);
      return { jid, deviceId, body, isPreKey: prekey };
    };
    try {
      return await seal().catch(async (error) => {
        const isMissing = error instanceof WorkerRefusal && error.code === 'NoSession';
        if (!isMissing || !(await sessions.ensureSession(jid, deviceId))) throw error;
        return seal();
      });
    } catch (error) {
      if (!(error instanceof WorkerRefusal)) throw error;
      appLog.warn('omemo', 'encrypt device failed', { ...device, error });
      return null;
    }
  }

  /** The children of the encrypted message. */
  return async function encryptFor(
    addressee: Addressee,
    text: string,
    messageId?: string,
  ): Promise<XmlElement[]> {
    const { jid, isGroup, people } = addressee;
    const guard = login.captureOperation();
    const devices = await recipients.choose(addressee, guard);
    const senderDevice = login.deviceId ?? 0;
    const sealed = sealOmemoPayload(text);
    const keyB64 = bytesToBase64(sealed.keyAndTag);
    const [ivB64, payloadB64] = [bytesToBase64(sealed.iv), bytesToBase64(sealed.payload)];
    const address = payloadCacheAddress({
      sender: login.account,
      senderDevice,
      isGroup,
      destination: jid,
      ivB64,
      payloadB64,
    });

    // Started together, all of this becomes durable with one write.
    const [deviceKeys] = await Promise.all([
      Promise.all(devices.map((device) => sealKeyFor(device, keyB64))),
      keys.workerCachePayloadKey(login.account, address, keyB64, messageId),
    ]);
    guard.check();
    recipients.recheck(addressee, devices);

    const reached = devices.filter((_, index) => deviceKeys[index]);
    if (isGroup && !reachesAll(people, reached)) {
      throw new EncryptRefusal('no_session', 'not_sealed_for_all');
    }
    if (people.length > 0 && !reachesSome(people, reached)) {
      throw new EncryptRefusal('no_session', 'not_sealed_for_person');
    }
    if (reached.length === 0) {
      throw new EncryptRefusal('error', 'not_sealed_for_any');
    }
    const counts = { peer: jid, isGroup, devices: devices.length, keys: reached.length };
    if (reached.length < devices.length) appLog.marker('OMEMO_ENCRYPT_PARTIAL', counts);
    appLog.marker('OMEMO_ENCRYPT_OK', counts);
    const sealedKeys = deviceKeys
      .filter((key) => key !== null)
      .map((key) => (isGroup ? key : { ...key, jid: undefined }));
    return writeEnvelope({ senderDevice, keys: sealedKeys, ivB64, payloadB64 });
  };
}
