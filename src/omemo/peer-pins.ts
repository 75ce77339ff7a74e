import type { BareJid } from '../common/jid';
import type { Login, Surroundings } from './login';

export type PeerPins = ReturnType<typeof createPeerPins>;

/** Tells trust which keys the sessions with a peer are bound to. */
export function createPeerPins(
  login: Login,
  { keys, trust }: Pick<Surroundings, 'keys' | 'trust'>,
) {
  const hydrated = new Map<string, Promise<void>>();

  async function load(peer: BareJid): Promise<void> {
    const pinned = await keys.workerGetPinnedIdentities(login.account, peer);
    // This very device is there from its start, and would pass for the only one that its owner had.
    const identities = pinned.filter(
      ({ deviceId }) => peer !== login.account || deviceId !== login.deviceId,
    );
    if (login.isOver) return;
    for (const { deviceId, identityKeyB64 } of identities) {
      trust.pinPeerIdentity(peer, deviceId, identityKeyB64);
    }
    const deviceIds = identities.map(({ deviceId }) => deviceId);
    trust.recordRosterBaseline(peer, deviceIds);
  }

  return {
    /** Loads them once. */
    hydratePeerIdentityPins(peer: BareJid): Promise<void> {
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
    async reloadPeerIdentityPins(peer: BareJid): Promise<void> {
      hydrated.delete(peer);
      await this.hydratePeerIdentityPins(peer);
    },
  };
}
