import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import type { XmppClient } from '../session/client';
import { missingPart } from '../session/server-parts';
import { StanzaRefusal } from '../session/stanza-refusal';
import type { Bundles } from './bundles';
import type { DeviceLists } from './device-lists';
import { createLastingTask } from './lasting-task';
import type { Login, OperationGuard, Surroundings } from './login';
import {
  bundlePublication,
  deviceListPublication,
  type KeyPublication,
  openNodeRequest,
  publishRequest,
} from './published-keys';

const SECOND_PUBLICATION_MS = 2_500;
/** Several people may write first at the same time, and one publication serves them all. */
const NEW_PRE_KEYS_MS = 5_000;
const SELF_HEAL_PAUSE_MS = 30_000;
const ANNOUNCE_PAUSE_MS = 60_000;

export type Publication = ReturnType<typeof createPublication>;

/** What the account tells others about its devices: the keys of this one and the list of all. */
export function createPublication(
  login: Login,
  { keys, getXmpp }: Pick<Surroundings, 'keys' | 'getXmpp'>,
  { lists, bundles }: { lists: DeviceLists; bundles: Bundles },
) {
  let publishedPreKeys = '';
  let isListOpen = false;
  let lastSelfHealAt = Number.NEGATIVE_INFINITY;
  let laterHeal: ReturnType<typeof setTimeout> | undefined;
  let lastAnnounceAt = Number.NEGATIVE_INFINITY;

  const isOnline = () => !login.isOver && getXmpp() !== null;
  const secondPublication = createLastingTask({
    name: 'delayed re-publish',
    pauseMs: SECOND_PUBLICATION_MS,
    isOnline,
    run: publishBundleAndDevices,
  });
  const preKeyRenewal = createLastingTask({
    name: 'new pre-keys',
    pauseMs: NEW_PRE_KEYS_MS,
    isOnline,
    async run() {
      await publishBundle(login.captureOperation(), { onlyNewPreKeys: true });
      return true;
    },
  });

  /** For everybody to read: in a room people write who don't have each other on their lists. */
  async function publish(guard: OperationGuard, published: KeyPublication): Promise<void> {
    const { client } = guard;
    if (!client) throw new Error('OMEMO keys not published: no connection');
    try {
      await client.iqCaller.request(publishRequest(published, { isOpen: true }));
    } catch (error) {
      guard.check();
      if (!(error instanceof StanzaRefusal)) throw error;
      // The node is there already, for contacts only, or the server knows no such condition.
      await openNode(client, published.node);
      await client.iqCaller
        .request(publishRequest(published, { isOpen: false }))
        .catch(async (refusal) => {
          throw (await missingPart('keys')) ?? refusal;
        });
    }
    guard.check();
  }

  async function openNode(client: XmppClient, node?: string): Promise<void> {
    try {
      await client.iqCaller.request(openNodeRequest(node));
    } catch (error) {
      if (!(error instanceof StanzaRefusal)) throw error;
      appLog.warn('omemo', 'published keys are for contacts only', { node, error });
    }
  }

  async function publishBundle(
    guard: OperationGuard,
    { onlyNewPreKeys = false } = {},
  ): Promise<void> {
    const bundle = await keys.workerGetPublicBundle(login.account);
    guard.check();
    const preKeys = bundle.preKeys.map(({ id }) => id).join();
    if (onlyNewPreKeys && preKeys === publishedPreKeys) return;
    await publish(guard, bundlePublication(bundle));
    publishedPreKeys = preKeys;
  }

  /** False when nobody knows whether this device is on the server's list, as it could not be read. */
  async function publishBundleAndDevices(): Promise<boolean> {
    const guard = login.captureOperation();
    await publishBundle(guard);
    const isListed = await announceAndPrune(guard);
    guard.check();
    appLog.info('omemo', 'published bundle+devices', { deviceId: login.deviceId, isListed });
    return isListed;
  }

  /** For the user, who has to hear what went wrong. */
  async function announce(): Promise<void> {
    if (!isOnline()) throw new Failure('no_line');
    if (!(await publishBundleAndDevices())) throw new Failure('devices_unread');
  }

  /** Puts this device on the account's list, and takes off those that have no keys any more. */
  async function announceAndPrune(guard: OperationGuard): Promise<boolean> {
    const { account, deviceId } = login;
    const { ids, isRead } = await lists.fetchDeviceList(account, { fresh: true });
    guard.check();
    if (!isRead) return false;
    const dead: number[] = [];
    for (const id of ids) {
      if (id === deviceId) continue;
      const bundle = await bundles.fetchBundle(account, id);
      guard.check();
      if (!bundle && bundles.isDead(account, id)) dead.push(id);
    }
    if (dead.length > 0) {
      return publishOwnDeviceList([], 'авточистка мёртвых', { provenDead: dead });
    }
    if (!ids.some((id) => id === deviceId)) return publishOwnDeviceList([], 'анонс себя');
    if (!isListOpen && guard.client) {
      await openNode(guard.client);
      isListOpen = true;
    }
    return true;
  }

  /**
   * Publishes the wanted devices, this one, and all others on the server's list except those that
   * are proven dead: a mistake of ours must never cost another device its messages.
   */
  async function publishOwnDeviceList(
    wanted: readonly number[],
    reason: string,
    { provenDead = [] }: { provenDead?: readonly number[] } = {},
  ): Promise<boolean> {
    const { account, deviceId } = login;
    if (deviceId === null) return false;
    const guard = login.captureOperation();
    const published = await lists.fetchDeviceList(account, { fresh: true });
    guard.check();
    if (!published.isRead) {
      appLog.warn('omemo', 'публикацию списка отменяем – сервер не ответил', { reason });
      return false;
    }
    const others = published.ids.filter((id) => !provenDead.includes(id));
    const next = [...new Set([...wanted, deviceId, ...others])];
    if (isSameSet(next, published.ids)) return true;
    await publish(guard, deviceListPublication(next));
    isListOpen = true;
    lists.remember(account, next);
    const change = { reason, before: published.ids, after: next };
    appLog.info('omemo', 'список устройств опубликован', change);
    return true;
  }

  /** Another client has published the account's list. Two that fight over it do so slowly. */
  async function healOwnDeviceList(deviceIds: readonly number[]): Promise<void> {
    clearTimeout(laterHeal);
    const { deviceId } = login;
    if (deviceId === null || deviceIds.includes(deviceId)) return;
    const waitMs = lastSelfHealAt + SELF_HEAL_PAUSE_MS - performance.now();
    if (waitMs > 0) {
      laterHeal = setTimeout(healOwnDeviceList, waitMs, deviceIds);
      return;
    }
    lastSelfHealAt = performance.now();
    appLog.warn('omemo', 'нас убрали из своего же списка – вписываемся обратно', { deviceId });
    try {
      await publishOwnDeviceList(deviceIds, 'самолечение после чужой публикации');
    } catch (error) {
      appLog.warn('omemo', 'самолечение не удалось', error);
    }
  }

  return {
    publishBundleAndDevices,
    publishOwnDeviceList,

    /** Once more after the start: a list that could not be read then still has to name us. */
    publishAgain: secondPublication.request,

    /** A one-time key is used up, and whoever still finds it published could not write to us. */
    renewPreKeys: preKeyRenewal.request,

    healOwnDeviceList,

    announce,

    /** The user asks for it, perhaps several times. Fails with the reason. */
    async forceAnnounce(): Promise<void> {
      if (login.deviceId === null) return;
      if (!isOnline()) throw new Failure('no_line');
      if (Date.now() - lastAnnounceAt < ANNOUNCE_PAUSE_MS) return;
      await announce();
      lastAnnounceAt = Date.now();
      appLog.marker('OMEMO_FORCE_ANNOUNCE', { deviceId: login.deviceId });
    },

    resume(): void {
      secondPublication.resume();
      preKeyRenewal.resume();
    },

    stop(): void {
      secondPublication.cancel();
      preKeyRenewal.cancel();
      clearTimeout(laterHeal);
    },
  };
}

function isSameSet(a: readonly number[], b: readonly number[]): boolean {
  return a.length === b.length && a.every((id) => b.includes(id));
}
