import { expect, it, vi } from 'vitest';
import { installSubstitutes } from '../../bridge/bridge';
import { useSettings } from '../../platform/settings';
import { connectXmpp, disconnectXmpp } from '../../session/connection';
import { householdAccounts, sharedServer } from '../../session/testing';
import { kickOnReturn } from './return-kick';

it('asks at once whether the line still stands when the computer wakes', async () => {
  let wake = () => {};
  installSubstitutes({
    onOsResume(callback) {
      wake = callback;
      return () => {};
    },
  });
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink({ record: true });
  useSettings.setState({ xmppWsUrl: link.wsUrl });
  await connectXmpp(mama);
  const stop = kickOnReturn();
  wake();
  const said = async () => JSON.stringify(await link.heard());
  await vi.waitFor(async () => expect(await said()).toContain('urn:xmpp:ping'), 10_000);
  stop();
  await disconnectXmpp();
});
