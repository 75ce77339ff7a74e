import { expect, vi } from 'vitest';
import { capsElement, clientDiscoInfo } from '../../session/disco';
import { sessionGuard } from '../../session/guard';
import { enableCarbons } from '../../session/presence';
import { NS, newStanzaId, type XmlElement, xml } from '../../session/stanza';
import { connectPeer, type TestAccount } from '../../session/testing';
import { resolveBackupGate, useBackupGate } from '../backup-gate';
import type { Surroundings } from '../login';
import { createOmemoManager } from '../manager';
import { isOmemoMessage } from '../recognise';
import { createWorkerClient, type WorkerClient } from '../worker-client';

export type TestDevice = Awaited<ReturnType<typeof startDevice>>;

/** A device of an account: its own line, its own keys, and whatever the server sends it. */
export async function startDevice(
  account: TestAccount,
  name: string,
  surroundings: Partial<Surroundings> = {},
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
    ...surroundings,
  });
  const received: XmlElement[] = [];
  client.on('stanza', (stanza) => {
    if (manager.handlePubsubEvent(stanza)) return;
    const message = unwrapped(stanza);
    if (isOmemoMessage(message)) received.push(message);
  });
  await enableCarbons({ client, jid: account.jid, guard: sessionGuard() });
  const started = manager.init(account.jid);
  const stopAnswering = answerGate(account.jid);
  await started.finally(stopAnswering);
  // The server tells of device lists only those who want to hear of them.
  await client.send(xml('presence', null, await capsElement()));

  return {
    account,
    name,
    client,
    keys,
    manager,
    /** Every encrypted message so far, as it arrived. */
    received,
    deviceId: manager.getDeviceId() ?? 0,

    async write(to: string, text: string): Promise<XmlElement> {
      const sealed = await manager.encryptMessage(to, text);
      if (!sealed) throw new Error(manager.getLastEncryptError() ?? 'not encrypted');
      const message = xml('message', { type: 'chat', to, id: newStanzaId('m') }, sealed);
      await client.send(message);
      return message;
    },

    async stop(): Promise<void> {
      await manager.forgetLogin();
      await client.stop();
    },
  };
}

/** The text of the next message that the device has not shown yet. */
export async function read(device: TestDevice): Promise<string | null> {
  await vi.waitFor(() => expect(device.received).not.toHaveLength(0), { timeout: 15_000 });
  const message = device.received.shift();
  return message ? device.manager.decryptMessage(message) : null;
}

export async function stopDevices(...devices: { stop(): Promise<void> }[]): Promise<void> {
  await Promise.all(devices.map((device) => device.stop()));
}

/** One page plays all devices, and those of one account would share their keys. */
function keysOf(device: string): WorkerClient {
  return new Proxy(createWorkerClient(), {
    get(client, name: keyof WorkerClient) {
      const operation = client[name] as (...args: unknown[]) => unknown;
      return (account?: string, ...args: unknown[]) =>
        account === undefined ? operation() : operation(`${account}#${device}`, ...args);
    },
  });
}

function answerGate(account: string): () => void {
  const answer = () => {
    if (useBackupGate.getState().gate?.account === account) resolveBackupGate('new');
  };
  return useBackupGate.subscribe(answer);
}

/** The message itself, also where it is the copy of one for another device. */
function unwrapped(stanza: XmlElement): XmlElement {
  const carbon = stanza.getChild('sent', NS.CARBONS) ?? stanza.getChild('received', NS.CARBONS);
  return carbon?.getChild('forwarded')?.getChild('message') ?? stanza;
}
