import type { BareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { runSteps } from '../platform/steps';
import type { XmppClient } from '../session/client';
import type { Login, Surroundings } from './login';
import type { PeerPins } from './peer-pins';
import { omemoPlan } from './plan';
import { deviceListQuery, readDeviceList } from './published-keys';

const KEPT_MS = 5 * 60_000;
/** How long a server that failed is left alone. */
const PAUSE_AFTER_FAILURE_MS = 60_000;
const ANSWER_LIMIT_MS = 6_000;
/** The least time between two looks for a new device of the same person; it doubles each time. */
const FIRST_LOOK_PAUSE_MS = 5_000;
/** Of so many strangers in one login all devices are remembered, and of others the one that wrote. */
const MAX_STRANGERS = 100;

export interface DeviceList {
  readonly ids: readonly number[];
  /** False when the server gave no answer: then these are the devices of some earlier time. */
  readonly isRead: boolean;
  /** The account shows nobody here its list; perhaps it has none. */
  readonly isClosed?: boolean;
}

interface FetchOptions {
  /** Ask the server in any case. */
  fresh?: boolean;
  /** Ask the server again right after a failure: an earlier list is of no use. */
  certain?: boolean;
}

export type DeviceLists = ReturnType<typeof createDeviceLists>;

/** Which devices people have, as their accounts publish it. */
export function createDeviceLists(
  login: Login,
  {
    getXmpp,
    follows,
    showDevices,
    trust,
  }: Pick<Surroundings, 'getXmpp' | 'follows' | 'showDevices' | 'trust'>,
  pins: PeerPins,
) {
  const lists = new Map<BareJid, DeviceList & { goodUntil: number }>();
  const requests = new Map<BareJid, Promise<DeviceList>>();
  /** Whose new devices are looked for, and whether there has been reason to since the last look. */
  const looks = new Map<BareJid, boolean>();
  const strangers = new Set<BareJid>();

  const isOther = (id: number) => id !== login.deviceId;
  /** The server tells by itself when these lists change. */
  const isAnnounced = (jid: BareJid) => jid === login.account || follows(jid);

  function remember(jid: BareJid, ids: readonly number[]): DeviceList {
    const hadNone = jid !== login.account && lists.get(jid)?.ids.length === 0;
    const list = { ids, isRead: true, goodUntil: Date.now() + KEPT_MS };
    lists.set(jid, list);
    trust.recordRosterBaseline(jid, ids);
    showDevices(jid, jid === login.account ? ids.filter(isOther) : ids);
    if (hadNone && ids.length > 0) void runSteps(omemoPlan.readerAppeared);
    return list;
  }

  function rememberFailure(jid: BareJid, error: unknown): DeviceList {
    const known = lists.get(jid);
    const goodUntil = Date.now() + PAUSE_AFTER_FAILURE_MS;
    const list = { ids: known?.ids ?? [], isRead: false, isClosed: isClosed(error), goodUntil };
    // A look for news that fails takes nothing away from what was read a moment ago.
    if (!known?.isRead || known.goodUntil < Date.now()) lists.set(jid, list);
    return list;
  }

  /** Never fails for reasons of the server. */
  async function fetchDeviceList(
    jid: BareJid,
    { fresh = false, certain = false }: FetchOptions = {},
  ): Promise<DeviceList> {
    await pins.hydratePeerIdentityPins(jid);
    const known = lists.get(jid);
    const isGood = known && known.ids.length > 0 && Date.now() < known.goodUntil;
    if (isGood && !fresh && (known.isRead || !certain)) {
      trust.recordRosterBaseline(jid, known.ids);
      return known;
    }
    const client = getXmpp();
    if (!client) return { ids: known?.ids ?? [], isRead: false };
    if (fresh) return ask(client, jid);
    // Several messages and rooms may want to know it at the same time.
    const request = requests.get(jid) ?? ask(client, jid).finally(() => requests.delete(jid));
    requests.set(jid, request);
    return request;
  }

  async function ask(client: XmppClient, owner: BareJid): Promise<DeviceList> {
    try {
      const answer = await client.iqCaller.request(deviceListQuery(owner), ANSWER_LIMIT_MS);
      return remember(owner, readDeviceList(answer));
    } catch (error) {
      if (isItemNotFound(error)) {
        appLog.info('omemo', 'узла devicelist ещё нет – считаем список пустым', { jid: owner });
        return remember(owner, []);
      }
      appLog.warn('omemo', 'fetch device list failed', { jid: owner, error });
      // Of people who are no contacts yet the server doesn't say that there is no list.
      if (isClosed(error) && !lists.get(owner)?.ids.length) showDevices(owner, []);
      return rememberFailure(owner, error);
    }
  }

  /**
   * Somebody may have a new device. Whoever says so may say it without end, so the list is read at
   * once, and then again only after ever longer pauses.
   */
  async function lookForDevices(owner: BareJid): Promise<void> {
    const isLooking = looks.has(owner);
    looks.set(owner, true);
    if (isLooking) return;
    try {
      for (let pauseMs = FIRST_LOOK_PAUSE_MS; looks.get(owner) && !login.isOver; ) {
        looks.set(owner, false);
        await fetchDeviceList(owner, { fresh: true });
        await new Promise((resolve) => setTimeout(resolve, pauseMs));
        pauseMs = Math.min(2 * pauseMs, KEPT_MS);
      }
    } catch (error) {
      appLog.warn('omemo', 'no look for new devices', { jid: owner, error });
    } finally {
      looks.delete(owner);
    }
  }

  return {
    fetchDeviceList,
    remember,

    /** While there was no line, nobody has told of new devices. */
    noteNewLine(): void {
      for (const [jid, list] of lists) {
        if (!isAnnounced(jid)) lists.set(jid, { ...list, goodUntil: 0 });
      }
    },

    /** Learns which devices the readers of a room have now. */
    async meetReaders(people: readonly BareJid[]): Promise<void> {
      for (const jid of people) {
        if (!login.isOver && !isAnnounced(jid)) await fetchDeviceList(jid);
      }
    },

    /** A reader of a room has come there, perhaps with a new device. */
    noteArrival(jid: BareJid): void {
      if (!isAnnounced(jid)) void lookForDevices(jid);
    },

    /** The user has to look at this device, and the screens lead there once they know of it. */
    showSenderDevice(owner: BareJid, deviceId: number): void {
      if (!lists.get(owner)?.ids.includes(deviceId)) void lookForDevices(owner);
    },

    /**
     * Somebody unknown has written, perhaps from one of several devices. All that are published now
     * were there from the start; without their list every other one would pass for a new device.
     */
    async meet(jid: BareJid): Promise<void> {
      if (trust.hasRosterBaseline(jid)) return;
      if (!follows(jid) && strangers.add(jid).size > MAX_STRANGERS) return;
      await fetchDeviceList(jid);
    },

    /** Whether somebody's account names a device as theirs. In doubt, while it can't be asked, it does. */
    async isTheirs(deviceId: number, owner: BareJid): Promise<boolean> {
      const list = await fetchDeviceList(owner);
      return list.ids.includes(deviceId) || !(list.isRead || list.isClosed);
    },

    /** The login is over, and nobody looks after the screens any more. */
    forget(): void {
      for (const jid of lists.keys()) showDevices(jid, null);
    },

    /** A device that writes belongs on the list of its account. */
    noteSenderDevice(owner: BareJid, deviceId: number): void {
      const known = lists.get(owner);
      if (known && !known.ids.includes(deviceId)) void lookForDevices(owner);
    },
  };
}

function isClosed(error: unknown): boolean {
  const { condition } = error as { condition?: unknown };
  return condition === 'forbidden' || condition === 'not-authorized';
}

export function isItemNotFound(error: unknown): boolean {
  const { condition, message } = error as { condition?: unknown; message?: unknown };
  return condition === 'item-not-found' || String(message).includes('item-not-found');
}
