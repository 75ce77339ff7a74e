import type { BareJid } from '../common/jid';
import type { XmppClient } from '../session/client';
import type { SessionGuard } from '../session/guard';
import type { RepairPhase } from './repair-phases';
import type { DeviceTrust } from './trust';
import type { WorkerClient } from './worker-client';

/** What encryption needs around it. Tests run several devices in one page, each with its own. */
export interface Surroundings {
  keys: WorkerClient;
  trust: DeviceTrust;
  getXmpp(): XmppClient | null;
  sessionGuard(): SessionGuard;
  resolveMucOccupantJid(room: BareJid, nick: string): BareJid | null;
  /**
   * Whether the account has asked to be told of this person's doings. Servers tell of nobody else's.
   */
  follows(jid: BareJid): boolean;
  /** Whether this person may notice that the account is online. */
  mayHearOfUser(jid: BareJid): boolean;
  /** Tells the user why nothing is encrypted, and with null that it is again. */
  showProblem(text: string | null): void;
  /** Tells the screens how far the repair of the sessions with somebody is. */
  showRepair(jid: BareJid, phase: RepairPhase): void;
  /** Tells the screens which devices somebody has published, without this one. */
  showDevices(jid: BareJid, deviceIds: readonly number[] | null): void;
}

/** For work that sends or publishes: it must not go on for another login or connection. */
export interface OperationGuard {
  readonly client: XmppClient | null;
  current(): boolean;
  check(): void;
}

/** One account while it is logged in; everything that encryption keeps ends with it. */
export interface Login {
  /** The own bare JID. */
  readonly account: BareJid;
  /** This device; null until its keys are loaded. */
  deviceId: number | null;
  isOver: boolean;
  /** The ids of the messages that this device has sent without a text. */
  readonly ownTransports: Set<string>;
  captureOperation(): OperationGuard;
  /** For work that receives: a reconnect must not lose a message, only the end of the login. */
  checkReceiving(): void;
}

export function createLogin(
  account: BareJid,
  { getXmpp, sessionGuard }: Pick<Surroundings, 'getXmpp' | 'sessionGuard'>,
): Login {
  return {
    account,
    deviceId: null,
    isOver: false,
    ownTransports: new Set(),

    captureOperation() {
      const guard = sessionGuard();
      const client = getXmpp();
      const current = () => !this.isOver && guard.current() && getXmpp() === client;
      return {
        client,
        current,
        check() {
          if (current()) return;
          throw new Error('Encryption operation belongs to an earlier login or connection');
        },
      };
    },

    checkReceiving() {
      if (!this.isOver) return;
      const error = new Error('Encryption receive operation belongs to an earlier login');
      error.name = 'OmemoReceiveCancelled';
      throw error;
    },
  };
}

/** How one device is told from all others. */
export function deviceKey(jid: BareJid, deviceId: number): string {
  return `${jid}.${deviceId}`;
}
