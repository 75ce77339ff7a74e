import { NS, newStanzaId, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { appLog } from '../platform/log';
import { capsElement } from './disco';
import type { OnlineSession } from './plan';

/** Online step: from now on others see this device, and the server tells who else is there. */
export async function announcePresence({ client }: OnlineSession): Promise<void> {
  const caps = await capsElement();
  useSession.getState().forgetPresence();
  await client.send(xml('presence', null, caps));
  appLog.info('xmpp', 'presence sent');
}

/** Online step: what the account's other devices send and receive comes here as well. */
export async function enableCarbons({ client }: OnlineSession): Promise<void> {
  const enable = xml('enable', { xmlns: NS.CARBONS });
  try {
    await client.iqCaller.request(xml('iq', { type: 'set', id: newStanzaId('c') }, enable));
    appLog.info('xmpp', 'carbons enabled');
  } catch (error) {
    appLog.warn('xmpp', 'carbons enable failed', error);
  }
}
