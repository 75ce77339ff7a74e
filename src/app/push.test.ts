import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startPhone } from '../bridge/testing/phone';
import { newStanzaId, xml } from '../chats/stanza';
import { BuildConfig } from '../platform/build';
import { closeBeforeQuit } from '../session/connection';
import { logoutXmpp } from '../session/logout';
import {
  checkServerPushSupport,
  enableServerPush,
  getPushState,
  registerTokenWithGateway,
} from '../session/push/registration';
import { connectPeer, householdAccounts, startServer, type TestAccount } from '../session/testing';
import { leave, logIn, startClient } from './testing/client';

const LIMIT = { timeout: 20_000 };

let receive = 'granted';
let addresses = 0;
const service = {
  requestPermissions: vi.fn(async () => ({ receive })),
  register: vi.fn(async () => {
    addresses += 1;
    phone.emit('PushNotifications', 'registration', { value: `address-${addresses}` });
  }),
  unregister: vi.fn(async () => {}),
};
// One phone for all: it keeps its listeners as long as the page.
const phone = startPhone({ PushNotifications: service, KeepAlive: {} });

beforeEach(startClient);

afterEach(async () => {
  await leave();
  BuildConfig.pushGateway = '';
  receive = 'granted';
  vi.clearAllMocks();
});

/** A device of another account, which writes down what it is told. */
async function startGateway(account: TestAccount) {
  const client = await connectPeer(account, 'gateway');
  BuildConfig.pushGateway = `${account.jid}/gateway`;
  const heard: string[] = [];
  client.on('stanza', (stanza) => heard.push(stanza.toString()));
  return {
    client,
    hears: (text: string) => vi.waitFor(() => expect(heard.join()).toContain(text), LIMIT),
    heard,
  };
}

it('wakes a phone for whoever is logged in there, and for nobody who has left it', async () => {
  const server = await startServer();
  const { mama, papa, stranger } = await householdAccounts(server);
  const gateway = await startGateway(stranger);
  const writeToPapa = () =>
    server.deliver(
      `<message from="${mama.jid}" to="${papa.jid}" type="chat" id="${newStanzaId('m')}"><body>!</body></message>`,
    );
  const { node } = getPushState();
  const registration = (address: number, { jid }: TestAccount) =>
    `<node>${node}</node><token>address-${address}</token><platform>fcm</platform><jid>${jid}</jid>`;

  await logIn(papa);
  await gateway.hears(registration(1, papa));
  await vi.waitFor(() => expect(getPushState().serverSupports).toBe(true));
  await closeBeforeQuit();
  await writeToPapa();
  await gateway.hears(`<publish node="${node}"`);

  await logIn(papa);
  gateway.heard.length = 0;
  await logIn(mama);
  await writeToPapa();
  await gateway.hears(registration(2, mama));
  expect(service.unregister).not.toHaveBeenCalled();
  await logIn(papa);
  await gateway.hears(registration(3, papa));
  await logoutXmpp();
  expect(service.unregister).toHaveBeenCalledOnce();
  await writeToPapa();
  // The gateway hears in order, so by then it would have heard of it.
  await logIn(mama);
  await gateway.hears(registration(4, mama));
  expect(gateway.heard.join()).not.toContain('<publish');
  await gateway.client.stop();
});

it('believes the gateway alone that it knows the phone', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const gateway = await startGateway(stranger);
  const others = [await connectPeer(mama, 'gateway'), await connectPeer(stranger, 'other')];
  await logIn(papa);
  await gateway.hears('<register');
  const confirm = (client: typeof gateway.client) =>
    client.send(
      xml(
        'message',
        { type: 'chat', to: papa.jid },
        xml('registered', { xmlns: 'urn:orvanta:push:0' }),
      ),
    );
  for (const other of others) {
    await confirm(other);
    // Its answer shows that the phone has read what came before.
    await other.iqCaller.request(
      xml('iq', { type: 'get' }, xml('ping', { xmlns: 'urn:xmpp:ping' })),
    );
  }
  await enableServerPush();
  expect(getPushState().gatewayAck).toBe(false);
  await confirm(gateway.client);
  await vi.waitFor(() => expect(getPushState().gatewayAck).toBe(true));
  for (const client of [gateway.client, ...others]) await client.stop();
});

it('tells nobody anything without a gateway, or without the leave of the user', async () => {
  const { papa, stranger } = await householdAccounts();
  await logIn(papa);
  expect(await registerTokenWithGateway()).toMatchObject({ ok: false });
  expect(await enableServerPush()).toMatchObject({ ok: false });
  await leave();
  expect(service.requestPermissions).not.toHaveBeenCalled();

  const gateway = await startGateway(stranger);
  receive = 'denied';
  await logIn(papa);
  await vi.waitFor(() =>
    expect(getPushState()).toMatchObject({ token: null, error: 'нет разрешения на уведомления' }),
  );
  expect(await registerTokenWithGateway()).toEqual({
    ok: false,
    error: 'нет адреса для уведомлений',
  });
  expect(await checkServerPushSupport()).toBe(true);
  expect(gateway.heard.join()).not.toContain('<register');
  await gateway.client.stop();
});

it('logs out in time over a dead line, and ends the address once there is a network', async () => {
  const server = await startServer();
  const { papa, stranger } = await householdAccounts(server);
  const gateway = await startGateway(stranger);
  const link = await server.openLink();
  await logIn({ ...papa, wsUrl: link.wsUrl });
  await gateway.hears('<register');
  await link.freeze();
  const start = performance.now();
  await logoutXmpp();
  expect(performance.now() - start).toBeLessThan(4_000);
  expect(service.unregister).toHaveBeenCalledOnce();
  window.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(service.unregister).toHaveBeenCalledTimes(2));
  await logIn(papa);
  window.dispatchEvent(new Event('online'));
  expect(service.unregister).toHaveBeenCalledTimes(2);
  await gateway.client.stop();
});
