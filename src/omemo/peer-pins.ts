import type { Login, Surroundings } from './login';
import { pinPeerIdentity, recordRosterBaseline } from './trust';

export type PeerPins = ReturnType<typeof createPeerPins>;

/** Tells trust which keys the sessions with a peer are bound to. */
export function createPeerPins(login: Login, { keys }: Pick<Surroundings, 'keys'>) {
  const hydrated = new Map<string, Promise<void>>();

  async function load(peer: string): Promise<void> {
    const identities = await keys.workerGetPinnedIdentities(login.account, peer);
    if (login.isOver) return;
    for (const { deviceId, identityKeyB64 } of identities) {
      pinPeerIdentity(peer, deviceId, identityKeyB64);
    }
    const deviceIds = identities.map(({ deviceId }) => deviceId);
    recordRosterBaseline(peer, deviceIds);
  }

  return {
    /** Loads them once. */
    hydratePeerIdentityPins(peer: string): Promise<void> {
      const known = hydrated.get(peer);
      if (known) return known;
      const loading = load(peer).catch((error) => {
        hydrated.delete(peer);
        throw error;
      });
      hydrated.set(peer, loading);
      return loading;
    },

    /** A new session has been made, perhaps with a device that was unknown until then. */
    async reloadPeerIdentityPins(peer: string): Promise<void> {
      hydrated.delete(peer);
      await this.hydratePeerIdentityPins(peer);
    },
  };
}
