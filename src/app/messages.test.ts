import { afterEach, expect, it, vi } from 'vitest';
import { sendChatMessage } from '../messaging/send';
import { resolveBackupGate, useBackupGate } from '../omemo/backup-gate';
import { omemoManager } from '../omemo/manager';
import { startDevice } from '../omemo/testing/devices';
import { useSettings } from '../platform/settings';
import { connectXmpp, disconnectXmpp } from '../session/connection';
import { NS, xml } from '../session/stanza';
import { useSession } from '../session/store';
import { householdAccounts, type TestAccount } from '../session/testing';
import { joinFeatures } from './wiring';

const LIMIT = { timeout: 30_000 };

const session = () => useSession.getState();
const list = () => Object.values(session().messages).flat();

afterEach(disconnectXmpp);

it('exchanges texts, with honest ticks', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  await logIn(mama);
  expect(await sendChatMessage(papa.jid, 'Ужин готов')).toBe('sent');
  expect(list()).toMatchObject([{ body: 'Ужин готов', mine: true, receipt: 'sent' }]);
  const message = await phone.receive();
  expect(await phone.manager.decryptMessage(message)).toBe('Ужин готов');
  const received = xml('received', { xmlns: NS.RECEIPTS, id: message.attrs.id });
  await phone.client.send(xml('message', { type: 'chat', to: mama.jid }, received));
  await vi.waitFor(() => expect(list()[0]?.receipt).toBe('delivered'), LIMIT);
  await phone.write(mama.jid, 'Иду');
  await vi.waitFor(() => expect(list()).toHaveLength(2), LIMIT);
  expect(list()[1]).toMatchObject({ body: 'Иду', mine: false, encrypted: true });
  await phone.stop();
});

async function logIn(account: TestAccount): Promise<void> {
  joinFeatures();
  useSettings.setState({ xmppWsUrl: account.wsUrl });
  await connectXmpp(account);
  await vi.waitFor(() => {
    if (useBackupGate.getState().gate) resolveBackupGate('new');
    expect(omemoManager.canEncrypt()).toBe(true);
  }, LIMIT);
}
