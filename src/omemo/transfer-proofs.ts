import { appLog } from '../platform/log';
import type { DeviceListing } from './device-listing';
import { fingerprintFromPubB64, normalizeFingerprint } from './fingerprint';
import type { Login, Surroundings } from './login';

/** What a transfer code says of the device that shows it. */
export interface TransferProof {
  fingerprint: string;
  signatureB64: string;
}

/** One of the account's other devices. */
export interface ProvenDevice {
  deviceId: number;
  fingerprint: string;
  /** Whether the user has compared its fingerprint: a server can put any device on the list. */
  isVerified: boolean;
}

/** Lets one device of the account show another that a transfer code is its own. */
export function createTransferProofs(
  { account }: Login,
  { keys, trust }: Pick<Surroundings, 'keys' | 'trust'>,
  devices: DeviceListing,
) {
  return {
    async prove(content: string): Promise<TransferProof> {
      const signed = await keys.workerSignTransferCode(account, content);
      const { identityKeyB64, signatureB64 } = signed;
      return { fingerprint: fingerprintFromPubB64(identityKeyB64), signatureB64 };
    },

    /** The device that has signed it, or null where it was none of the account's. */
    async check(content: string, proof: TransferProof): Promise<ProvenDevice | null> {
      const listed = await devices.list(account);
      const wanted = normalizeFingerprint(proof.fingerprint);
      const device = listed.find(({ fingerprint }) => normalizeFingerprint(fingerprint) === wanted);
      if (!device?.fingerprint) return null;
      const { deviceId } = device;
      const signed = { content, signatureB64: proof.signatureB64 };
      // The key is the one that this device remembers, whatever the code or the server names now.
      const isSigned = await keys.workerCheckTransferCode(account, account, deviceId, signed);
      appLog.info('omemo', 'transfer code checked', { deviceId, isSigned });
      if (!isSigned) return null;
      const { level } = trust.resolveDeviceTrust(account, deviceId, { recordUnknown: false });
      return { ...device, isVerified: level === 'verified' };
    },
  };
}
