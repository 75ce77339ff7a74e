import type { GroupCall } from './call';

const SPEAK_POLL_MS = 200;

/** From 0 to 1, the others by nick. */
export interface SpeakingLevels {
  local: number | null;
  remote: ReadonlyMap<string, number>;
}

const SILENCE: SpeakingLevels = { local: null, remote: new Map() };

/**
 * Who speaks how loud. It is measured only while somebody asks: nine connections are worth a look, and
 * a window that nobody sees needs none.
 */
export function createLevels(call: GroupCall): () => SpeakingLevels {
  let levels = SILENCE;
  let askedAt = Number.NEGATIVE_INFINITY;

  async function measure(): Promise<void> {
    const members = [...call.members.values()].filter(({ state }) => state === 'active');
    const [local = null, remote] = await Promise.all([
      // All are sent the same.
      members[0]?.readLevel('own'),
      Promise.all(
        members.map(async (member) => [member.nick, await member.readLevel('his')] as const),
      ),
    ]);
    levels = { local, remote: new Map(remote) };
  }

  return () => {
    if (performance.now() - askedAt >= SPEAK_POLL_MS) {
      askedAt = performance.now();
      void measure();
    }
    return levels;
  };
}
