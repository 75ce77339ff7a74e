import { expect, vi } from 'vitest';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import type { XmppClient } from '../../session/client';
import { capsElement, clientDiscoInfo } from '../../session/disco';
import { sessionGuard } from '../../session/guard';
import { enableCarbons } from '../../session/presence';
import { connectPeer, type TestAccount } from '../../session/testing';
import { resolveBackupGate, useBackupGate } from '../backup-gate';
import type { Surroundings } from '../login';
import { createOmemoManager } from '../manager';
import { isOmemoMessage } from '../recognise';
import { createDeviceTrust, type DeviceTrust } from '../trust';
import { createWorkerClient, type WorkerClient } from '../worker-client';

export type TestDevice = Awaited<ReturnType<typeof startDevice>>;

const LIMIT = { timeout: 30_000 };

/** By account and device name: whom a device trusts, also after a restart. */
const trusts = new Map<string, DeviceTrust>();

/**
 * A device of an account: its own line, its own keys and trust, and whatever the server sends it. A
 * test may plant faults in what surrounds it.
 */
export async function startDevice(
  account: TestAccount,
  name: string,
  plant: (client: XmppClient) => Partial<Surroundings> = () => ({}),
) {
  const client = await connectPeer(account, name);
  client.iqCallee.get(NS.DISCO_INFO, 'query', (iq) =>
    clientDiscoInfo(iq.getChild('query')?.attrs.node),
  );
  const trust = trustOf(account, name);
  const keys = keysOf(name, trust);
  const manager = createOmemoManager({
    keys,
    trust,
    getXmpp: () => client,
    sessionGuard,
    resolveMucOccupantJid: () => null,
    follows: () => true,
    mayHearOfUser: () => true,
    showProblem: () => {},
    showDevices: () => {},
    showRepair: () => {},
    ...plant(client),
  });
  const received: XmlElement[] = [];
  client.on('stanza', (stanza) => {
    if (manager.handlePubsubEvent(stanza)) return;
    const message = unwrapped(stanza);
    if (isOmemoMessage(message)) received.push(message);
  });
  await enableCarbons({ client, jid: account.jid, guard: sessionGuard() });
  manager.init(account.jid).catch(() => {});
  await vi.waitFor(() => {
    if (useBackupGate.getState().gate?.account === account.jid) resolveBackupGate('new');
    expect(manager.isReady()).toBe(true);
  }, LIMIT);
  // The server tells of device lists only those who want to hear of them.
  await client.send(xml('presence', null, await capsElement()));

  return {
    account,
    client,
    keys,
    trust,
    manager,
    deviceId: manager.getDeviceId() ?? 0,

    async write(to: string, text: string): Promise<void> {
      const id = newStanzaId('m');
      const sealed = await manager.encryptMessage(to, text, { messageId: id });
      if (!sealed) throw new Error(manager.getLastEncryptError() ?? 'not encrypted');
      await client.send(xml('message', { type: 'chat', to, id }, sealed));
    },

    /** The next message that has come, still sealed. */
    async receive(): Promise<XmlElement> {
      await vi.waitFor(() => expect(received).not.toHaveLength(0), LIMIT);
      return received.shift() as XmlElement;
    },

    async read(): Promise<string | null> {
      return manager.decryptMessage(await this.receive());
    },

    async stop(): Promise<void> {
      await manager.forgetLogin();
      await client.stop();
    },
  };
}

/** Whoever uses these devices has compared the fingerprint of another one. */
export async function approve(
  { account, deviceId, keys }: TestDevice,
  ...others: readonly Pick<TestDevice, 'trust'>[]
): Promise<void> {
  const { identityKeyB64 } = await keys.workerGetPublicBundle(account.jid);
  for (const { trust } of others) {
    trust.pinPeerIdentity(account.jid, deviceId, identityKeyB64);
    trust.setDeviceTrust(account.jid, deviceId, 'verified');
  }
}

function trustOf({ jid }: TestAccount, device: string): DeviceTrust {
  const owner = `${jid}/${device}`;
  const known = trusts.get(owner);
  if (known) return known;
  let map = {};
  const trust = createDeviceTrust({
    read: () => map,
    write: (next) => {
      map = next;
    },
    isBlind: () => true,
  });
  trusts.set(owner, trust);
  return trust;
}

/** One page plays all devices, and those of one account would share their keys. */
function keysOf(device: string, trust: DeviceTrust): WorkerClient {
  return new Proxy(createWorkerClient({ trust }), {
    get(client, name: keyof WorkerClient) {
      // The modules of a test's worker come one by one, from a busy server too slowly for a ping.
      if (name === 'workerPing') return async () => true;
      const operation = client[name] as (...args: unknown[]) => unknown;
      return (account?: string, ...args: unknown[]) =>
        account === undefined ? operation() : operation(`${account}#${device}`, ...args);
    },
  });
}

/** The message itself, also where it is the copy of one for another device. */
function unwrapped(stanza: XmlElement): XmlElement {
  const carbon = stanza.getChild('sent', NS.CARBONS) ?? stanza.getChild('received', NS.CARBONS);
  return carbon?.getChild('forwarded')?.getChild('message') ?? stanza;
}
