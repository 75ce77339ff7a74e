import { bareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { deviceKey, type Login, type Surroundings } from './login';
import { omemoNeighbours } from './neighbours';
import type { PeerPins } from './peer-pins';
import { deviceListQuery, readDeviceList } from './published-keys';

const KEPT_MS = 5 * 60_000;
/** How long a server that failed is left alone. */
const PAUSE_AFTER_FAILURE_MS = 60_000;
const ANSWER_LIMIT_MS = 6_000;
/** Of so many strangers in one login all devices are remembered, and of others the one that wrote. */
const MAX_STRANGERS = 100;

export interface DeviceList {
  readonly ids: readonly number[];
  /** False when the server gave no answer: then these are the devices of some earlier time. */
  readonly isRead: boolean;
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
  const lists = new Map<string, DeviceList & { goodUntil: number }>();
  /** When an unknown sender device made us ask for its account's list. */
  const askedFor = new Map<string, number>();
  const meetings = new Map<string, Promise<unknown>>();
  const strangers = new Set<string>();

  const isOther = (id: number) => id !== login.deviceId;

  function remember(jid: string, ids: readonly number[]): DeviceList {
    const hadNone = jid !== login.account && lists.get(jid)?.ids.length === 0;
    const list = { ids, isRead: true, goodUntil: Date.now() + KEPT_MS };
    lists.set(jid, list);
    trust.recordRosterBaseline(jid, ids);
    showDevices(jid, jid === login.account ? ids.filter(isOther) : ids);
    if (hadNone && ids.length > 0) omemoNeighbours.sendWaiting();
    return list;
  }

  function rememberFailure(jid: string): DeviceList {
    const ids = lists.get(jid)?.ids ?? [];
    const list = { ids, isRead: false, goodUntil: Date.now() + PAUSE_AFTER_FAILURE_MS };
    lists.set(jid, list);
    return list;
  }

  /** Never fails for reasons of the server. */
  async function fetchDeviceList(
    jid: string,
    { fresh = false, certain = false }: FetchOptions = {},
  ): Promise<DeviceList> {
    const owner = bareJid(jid);
    await pins.hydratePeerIdentityPins(owner);
    const known = lists.get(owner);
    const isGood = known && known.ids.length > 0 && Date.now() < known.goodUntil;
    if (isGood && !fresh && (known.isRead || !certain)) {
      trust.recordRosterBaseline(owner, known.ids);
      return known;
    }
    const client = getXmpp();
    if (!client) return { ids: known?.ids ?? [], isRead: false };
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
      if (isClosed(error) && !known?.ids.length) showDevices(owner, []);
      return rememberFailure(owner);
    }
  }

  /** Once in a while for a device that the list of its account, as it is known here, doesn't name. */
  function isNews(owner: string, deviceId: number): boolean {
    const key = deviceKey(owner, deviceId);
    if (login.isOver || lists.get(owner)?.ids.includes(deviceId)) return false;
    if (Date.now() - (askedFor.get(key) ?? 0) <= KEPT_MS) return false;
    askedFor.set(key, Date.now());
    return true;
  }

  return {
    fetchDeviceList,
    remember,

    /** The user has to look at this device, and the screens lead there once they know of it. */
    async showSenderDevice(owner: string, deviceId: number): Promise<void> {
      if (isNews(owner, deviceId)) await fetchDeviceList(owner, { fresh: true });
    },

    /**
     * Somebody unknown has written, perhaps from one of several devices. All that are published now
     * were there from the start; without their list every other one would pass for a new device.
     */
    async meet(jid: string): Promise<void> {
      if (trust.hasRosterBaseline(jid)) return;
      if (!follows(jid) && strangers.add(jid).size > MAX_STRANGERS) return;
      const meeting = meetings.get(jid) ?? fetchDeviceList(jid).finally(() => meetings.delete(jid));
      meetings.set(jid, meeting);
      await meeting;
    },

    /** The login is over, and nobody looks after the screens any more. */
    forget(): void {
      for (const jid of lists.keys()) showDevices(jid, null);
    },

    /** A device that its account's list doesn't name yet makes the next sending ask for the list. */
    noteSenderDevice(jid: string, deviceId: number): void {
      const owner = bareJid(jid);
      const known = lists.get(owner);
      if (!known || !isNews(owner, deviceId)) return;
      lists.set(owner, { ...known, goodUntil: 0 });
      appLog.info('omemo', 'sender device not in cached list - refresh on next send', {
        jid: owner,
        deviceId,
      });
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
