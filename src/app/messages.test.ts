import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { initLocalHistory } from '../messaging/history';
import { type IncomingAlert, provideMessagingNeighbours } from '../messaging/neighbours';
import { sendChatMessage } from '../messaging/send';
import { installHistoryHost } from '../messaging/testing/history-host';
import { countUnread } from '../messaging/unread';
import { resolveBackupGate, useBackupGate } from '../omemo/backup-gate';
import { omemoManager } from '../omemo/manager';
import { startDevice } from '../omemo/testing/devices';
import { useSettings } from '../platform/settings';
import { connectXmpp, disconnectXmpp } from '../session/connection';
import { findContact } from '../session/contact-list';
import { conversationKey } from '../session/conversation';
import { NS, xml } from '../session/stanza';
import { useSession } from '../session/store';
import { householdAccounts, startServer, type TestAccount } from '../session/testing';
import { joinFeatures } from './wiring';

const LIMIT = { timeout: 40_000 };

const session = () => useSession.getState();
const chat = ({ jid }: TestAccount) =>
  session().messages[conversationKey(session().jid ?? '', jid)] ?? [];
const bodies = (peer: TestAccount) => chat(peer).map(({ body }) => body);
const unread = ({ jid }: TestAccount) => findContact(session().contacts, jid)?.unread;
const texts = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => `Текст ${from + index}`);

const alerts: IncomingAlert[] = [];

beforeEach(() => {
  installHistoryHost();
  joinFeatures();
  initLocalHistory();
  alerts.length = 0;
  provideMessagingNeighbours({
    onIncomingMessage(alert) {
      if (alert.inserted) alerts.push(alert);
      countUnread(alert);
    },
  });
});
afterEach(disconnectXmpp);

it('exchanges texts, with honest ticks', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  await logIn(mama);
  expect(await sendChatMessage(papa.jid, 'Ужин готов')).toBe('sent');
  expect(chat(papa)).toMatchObject([{ body: 'Ужин готов', mine: true, receipt: 'sent' }]);
  const message = await phone.receive();
  expect(await phone.manager.decryptMessage(message)).toBe('Ужин готов');
  const received = xml('received', { xmlns: NS.RECEIPTS, id: message.attrs.id });
  await phone.client.send(xml('message', { type: 'chat', to: mama.jid }, received));
  await vi.waitFor(() => expect(chat(papa)[0]?.receipt).toBe('delivered'), LIMIT);
  await phone.write(mama.jid, 'Иду');
  await vi.waitFor(() => expect(chat(papa)).toHaveLength(2), LIMIT);
  expect(chat(papa)[1]).toMatchObject({ body: 'Иду', mine: false, encrypted: true });
  await phone.stop();
});

it('has everything in the end when the line breaks while it catches up', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const phone = await startDevice(papa, 'phone');
  const write = async (from: number, to: number) => {
    for (const text of texts(from, to)) await phone.write(mama.jid, text);
  };
  const link = await server.openLink({ latencyMs: 20 });
  await logIn({ ...mama, wsUrl: link.wsUrl });
  await write(0, 3);
  await vi.waitFor(() => expect(bodies(papa)).toEqual(texts(0, 3)), LIMIT);
  expect(unread(papa)).toBe(3);

  await disconnectXmpp();
  await write(3, 200);
  await connectXmpp({ ...mama });
  await vi.waitFor(() => expect(chat(papa).length).toBeGreaterThan(3), LIMIT);
  await write(200, 201);
  await link.cut();
  const before = chat(papa).length;
  expect(before).toBeLessThan(201);
  await link.restore();
  await vi.waitFor(() => expect(bodies(papa)).toEqual(texts(0, 201)), LIMIT);
  expect(unread(papa)).toBe(201);
  await phone.stop();
});

async function logIn(account: TestAccount): Promise<void> {
  useSettings.setState({ xmppWsUrl: account.wsUrl });
  await connectXmpp(account);
  await vi.waitFor(() => {
    if (useBackupGate.getState().gate) resolveBackupGate('new');
    expect(omemoManager.canEncrypt()).toBe(true);
  }, LIMIT);
}
