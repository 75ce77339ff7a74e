import { expect, vi } from 'vitest';
import type { XmppClient } from '../../session/client';
import { capsElement, clientDiscoInfo } from '../../session/disco';
import { sessionGuard } from '../../session/guard';
import { enableCarbons } from '../../session/presence';
import { NS, newStanzaId, type XmlElement, xml } from '../../session/stanza';
import { connectPeer, type TestAccount } from '../../session/testing';
import { resolveBackupGate, useBackupGate } from '../backup-gate';
import type { Surroundings } from '../login';
import { createOmemoManager } from '../manager';
import { isOmemoMessage } from '../recognise';
import { pinPeerIdentity, setDeviceTrust } from '../trust';
import { createWorkerClient, type WorkerClient } from '../worker-client';

export type TestDevice = Awaited<ReturnType<typeof startDevice>>;

const LIMIT = { timeout: 30_000 };

/**
 * A device of an account: its own line, its own keys, and whatever the server sends it. A test may
 * plant faults in what surrounds it.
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
  const keys = keysOf(name);
  const manager = createOmemoManager({
    keys,
    getXmpp: () => client,
    sessionGuard,
    resolveMucOccupantJid: () => null,
    showProblem: () => {},
    showDevices: () => {},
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
    manager,
    deviceId: manager.getDeviceId() ?? 0,

    async write(to: string, text: string): Promise<void> {
      const sealed = await manager.encryptMessage(to, text);
      if (!sealed) throw new Error(manager.getLastEncryptError() ?? 'not encrypted');
      await client.send(xml('message', { type: 'chat', to, id: newStanzaId('m') }, sealed));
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

/** The user has compared the fingerprint of the device. */
export async function approve({ account, deviceId, keys }: TestDevice): Promise<void> {
  const { identityKeyB64 } = await keys.workerGetPublicBundle(account.jid);
  pinPeerIdentity(account.jid, deviceId, identityKeyB64);
  setDeviceTrust(account.jid, deviceId, 'verified');
}

/** One page plays all devices, and those of one account would share their keys. */
function keysOf(device: string): WorkerClient {
  return new Proxy(createWorkerClient(), {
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
