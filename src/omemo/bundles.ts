import type { PeerBundle } from '../common/crypto-requests';
import type { BareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { isItemNotFound } from './device-lists';
import { deviceKey, type Surroundings } from './login';
import { bundleQuery, readBundle } from './published-keys';

/** So many times in a row a device's keys have to be missing: once may be a server's bad moment. */
const MISSES_OF_THE_DEAD = 2;

export type Bundles = ReturnType<typeof createBundles>;

/** The published keys of devices, with which a session begins. */
export function createBundles({ getXmpp, trust }: Pick<Surroundings, 'getXmpp' | 'trust'>) {
  const misses = new Map<string, number>();

  function isDead(jid: BareJid, deviceId: number): boolean {
    return (misses.get(deviceKey(jid, deviceId)) ?? 0) >= MISSES_OF_THE_DEAD;
  }

  function noteMiss(jid: BareJid, deviceId: number): null {
    const key = deviceKey(jid, deviceId);
    misses.set(key, (misses.get(key) ?? 0) + 1);
    appLog.info('omemo', 'bundle отсутствует', { device: key, times: misses.get(key) });
    if (isDead(jid, deviceId)) trust.noteKeyless(jid, deviceId);
    return null;
  }

  return {
    /** null when the keys are missing, incomplete, or not those that the device had before. */
    async fetchBundle(jid: BareJid, deviceId: number): Promise<PeerBundle | null> {
      const client = getXmpp();
      if (!client) return null;
      const key = deviceKey(jid, deviceId);
      try {
        const bundle = readBundle(await client.iqCaller.request(bundleQuery(jid, deviceId)));
        if (bundle === undefined) return noteMiss(jid, deviceId);
        misses.delete(key);
        return bundle && trust.pinPeerIdentity(jid, deviceId, bundle.identityKey) ? bundle : null;
      } catch (error) {
        if (isItemNotFound(error)) return noteMiss(jid, deviceId);
        misses.delete(key);
        appLog.warn('omemo', 'fetch bundle failed', { device: key, error });
        return null;
      }
    },

    /** Only a device without keys is dead; one whose keys can't be read may well be alive. */
    isDead,
  };
}
