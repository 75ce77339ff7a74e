import type { PeerBundle } from '../common/crypto-requests';
import type { BareJid } from '../common/jid';
import { errorText, Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import type { Bundles } from './bundles';
import { KeyTrouble } from './key-trouble';
import { deviceKey, type Login, type Surroundings } from './login';

export type Sessions = ReturnType<typeof createSessions>;

/** The sessions with other devices, each built at most once at a time. */
export function createSessions(
  login: Login,
  { keys, trust }: Pick<Surroundings, 'keys' | 'trust'>,
  bundles: Bundles,
) {
  /** Why there is no session with a device, as far as there are words for it. */
  const sessionErrors = new Map<string, string>();
  const inFlight = new Map<string, Promise<boolean>>();

  /** A failure is the answer "false", with its reason in `sessionErrors`. */
  function run(jid: BareJid, deviceId: number, step: () => Promise<void>): Promise<boolean> {
    const key = deviceKey(jid, deviceId);
    const outcome = step()
      .then(() => {
        sessionErrors.delete(key);
        return true;
      })
      .catch((error) => {
        // That is no matter of this device, and nobody else can help.
        if (error instanceof KeyTrouble) throw error;
        if (error instanceof Failure) sessionErrors.set(key, errorText(error));
        appLog.warn('omemo', 'no session with device', { device: key, error });
        return false;
      })
      .finally(() => {
        if (inFlight.get(key) === outcome) inFlight.delete(key);
      });
    inFlight.set(key, outcome);
    return outcome;
  }

  /** Every message is sealed for this device too, so nobody else may say what its keys are. */
  async function ownBundle(): Promise<PeerBundle> {
    const own = await keys.workerGetPublicBundle(login.account);
    return {
      identityKey: own.identityKeyB64,
      signedPreKey: {
        keyId: own.signedPreKeyId,
        publicKey: own.signedPreKeyPubB64,
        signature: own.signedPreKeySigB64,
      },
    };
  }

  async function build(jid: BareJid, deviceId: number, refresh: boolean): Promise<void> {
    const isThisDevice = jid === login.account && deviceId === login.deviceId;
    const bundle = isThisDevice ? await ownBundle() : await bundles.fetchBundle(jid, deviceId);
    if (login.isOver) throw new Error('Account changed');
    if (!bundle) {
      const { reason } = trust.resolveDeviceTrust(jid, deviceId, { recordUnknown: false });
      throw new Failure(reason === 'identity_changed' ? 'device_key_changed' : 'bundle_missing');
    }
    if (refresh && !trust.canEncryptToDevice(jid, deviceId)) throw new Failure('device_untrusted');
    await keys.workerProcessPreKey(login.account, jid, deviceId, bundle, refresh);
    appLog.info('omemo', 'session ok', { jid, deviceId });
  }

  return {
    /** The reasons why these devices have no session. */
    errorsOf: (devices: readonly { jid: BareJid; deviceId: number }[]): string[] =>
      devices.flatMap(({ jid, deviceId }) => sessionErrors.get(deviceKey(jid, deviceId)) ?? []),

    /** Whether there is a session with the device now. */
    ensureSession(jid: BareJid, deviceId: number): Promise<boolean> {
      const running = inFlight.get(deviceKey(jid, deviceId));
      return (
        running ??
        run(jid, deviceId, async () => {
          if (await keys.workerHasSession(login.account, jid, deviceId)) return;
          await build(jid, deviceId, false);
        })
      );
    },

    /** Puts a new session in place of one that has broken. */
    refreshSession(jid: BareJid, deviceId: number): Promise<boolean> {
      const running = inFlight.get(deviceKey(jid, deviceId));
      return run(jid, deviceId, async () => {
        await running;
        await build(jid, deviceId, true);
      });
    },
  };
}
