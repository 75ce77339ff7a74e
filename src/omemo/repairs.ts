import type { BareJid } from '../common/jid';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { runSteps } from '../platform/steps';
import type { DeviceLists } from './device-lists';
import { deviceKey, type Login, type OperationGuard, type Surroundings } from './login';
import { omemoPlan } from './plan';
import type { Device } from './recipients';
import type { RepairPhase } from './repair-phases';

/** The pauses before the second and the third attempt; there is no fourth. */
const RETRY_PAUSES_MS = [5_000, 30_000];
/** What doesn't open so soon after a repair was sealed before it. Doubled while nothing opens. */
const QUIET_MS = 90_000;
/** Anybody can name devices that don't exist. */
const MAX_REPAIRS = 200;
/** Counted apart for strangers, who would otherwise keep the sessions of contacts from repair. */
const MAX_AT_ONCE = 20;

interface Repair extends Device {
  phase: Exclude<RepairPhase, 'idle'>;
  attempts: number;
  /** How often the session was repaired since a message of the device has opened. */
  rounds: number;
  endedAt: number;
  timer?: ReturnType<typeof setTimeout>;
}

export type Repairs = ReturnType<typeof createRepairs>;

/** Repairs broken sessions by itself, each for as long as there is hope. */
export function createRepairs(
  login: Login,
  { trust, showRepair, follows }: Pick<Surroundings, 'trust' | 'showRepair' | 'follows'>,
  parts: {
    lists: DeviceLists;
    repairSession(device: Device, guard: OperationGuard): Promise<void>;
  },
) {
  const repairs = new Map<string, Repair>();

  function enter(repair: Repair, phase: Repair['phase']): void {
    repair.phase = phase;
    if (!login.isOver) showRepair(repair.jid, phaseOf(repair.jid));
  }

  /** One device that can be reached is enough to go on with. */
  function phaseOf(jid: BareJid): RepairPhase {
    const phases = [...repairs.values()].flatMap((one) => (one.jid === jid ? one.phase : []));
    const order = ['busy', 'waiting', 'ok', 'failed'] as const;
    return order.find((phase) => phases.includes(phase)) ?? 'idle';
  }

  function begin({ jid, deviceId }: Device): Repair {
    const key = deviceKey(jid, deviceId);
    const before = repairs.get(key);
    clearTimeout(before?.timer);
    const rounds = (before?.rounds ?? 0) + 1;
    const repair: Repair = { jid, deviceId, phase: 'waiting', attempts: 0, rounds, endedAt: 0 };
    repairs.delete(key);
    repairs.set(key, repair);
    for (const [oldest, { phase }] of repairs) {
      if (repairs.size <= MAX_REPAIRS) break;
      if (!isUnderWay({ phase })) repairs.delete(oldest);
    }
    return repair;
  }

  /** Fails like the attempt, after which others follow by themselves. */
  async function attempt(repair: Repair): Promise<void> {
    repair.timer = undefined;
    const guard = login.captureOperation();
    if (!guard.client || login.isOver) {
      enter(repair, 'waiting');
      throw new Failure('no_line');
    }
    repair.attempts += 1;
    enter(repair, 'busy');
    try {
      // After one has shown its key, the person's other devices would pass for new ones.
      await parts.lists.meet(repair.jid);
      await parts.repairSession(repair, guard);
      repair.endedAt = performance.now();
      enter(repair, 'ok');
      void runSteps(omemoPlan.sessionRepaired, repair.jid);
    } catch (error) {
      const { jid, deviceId, attempts } = repair;
      appLog.warn('omemo', 'session not repaired', { jid, deviceId, attempts, error });
      // That was the line's fault, and there may be another one already.
      if (!guard.current()) repair.attempts -= 1;
      const pauseMs = guard.current() ? RETRY_PAUSES_MS[attempts - 1] : 0;
      repair.endedAt = performance.now();
      enter(repair, pauseMs === undefined ? 'failed' : 'waiting');
      // The user may have begun another one meanwhile.
      const isLatest = repairs.get(deviceKey(jid, deviceId)) === repair;
      if (isLatest && pauseMs !== undefined) {
        repair.timer = setTimeout(attemptAlone, pauseMs, repair);
      }
      throw error;
    }
  }

  function attemptAlone(repair: Repair): void {
    attempt(repair).catch(() => {
      // It has been logged, and the next attempt is set.
    });
  }

  function isLeftAlone(repair: Repair): boolean {
    if (isUnderWay(repair)) return true;
    const quietMs = QUIET_MS * 2 ** Math.max(0, repair.rounds - 1);
    return performance.now() - repair.endedAt < quietMs;
  }

  const isStranger = (jid: BareJid) => jid !== login.account && !follows(jid);

  function countBeside(jid: BareJid): number {
    const running = [...repairs.values()].filter(isUnderWay);
    return running.filter((one) => isStranger(one.jid) === isStranger(jid)).length;
  }

  const allowsEncryption = (jid: BareJid, deviceId: number) =>
    trust.resolveDeviceTrust(jid, deviceId, { recordUnknown: false }).allowEncrypt;

  return {
    /** A new message didn't open, though it was sealed for this device. */
    noteUnopened(jid: BareJid, deviceId: number): void {
      const known = repairs.get(deviceKey(jid, deviceId));
      if ((known && isLeftAlone(known)) || !allowsEncryption(jid, deviceId)) return;
      if (countBeside(jid) >= MAX_AT_ONCE) return;
      attemptAlone(begin({ jid, deviceId }));
    },

    noteOpened(jid: BareJid, deviceId: number): void {
      const known = repairs.get(deviceKey(jid, deviceId));
      if (known) known.rounds = 0;
    },

    /** The user wants it now. Resolves when one device of the person can be reached again. */
    async repairPeer(jid: BareJid): Promise<void> {
      const { ids, isRead } = await parts.lists.fetchDeviceList(jid, { fresh: true });
      if (!isRead) throw new Failure('devices_unread');
      const others = ids.filter((id) => jid !== login.account || id !== login.deviceId);
      if (others.length === 0) throw new Failure('person_without_devices');
      const trusted = others.filter((id) => trust.canEncryptToDevice(jid, id));
      if (trusted.length === 0) {
        const isUnknown = others.some((id) => trust.resolveDeviceTrust(jid, id).reason);
        throw new Failure(isUnknown ? 'devices_to_compare' : 'no_trusted_devices');
      }
      const attempts = trusted.map((deviceId) => attempt(begin({ jid, deviceId })));
      await Promise.any(attempts).catch(({ errors }: AggregateError) => {
        throw errors[0];
      });
    },

    /** The line is back. */
    resume(): void {
      for (const repair of repairs.values()) {
        if (repair.phase === 'waiting' && !repair.timer) attemptAlone(repair);
      }
    },

    stop(): void {
      for (const { jid, timer } of repairs.values()) {
        clearTimeout(timer);
        showRepair(jid, 'idle');
      }
    },
  };
}

function isUnderWay({ phase }: Pick<Repair, 'phase'>): boolean {
  return phase === 'waiting' || phase === 'busy';
}
