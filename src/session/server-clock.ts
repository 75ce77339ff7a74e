import { jidDomain } from '../common/jid';
import { appLog } from '../platform/log';
import type { OnlineSession } from './plan';
import { newStanzaId, xml } from './stanza';

const TIME_NS = 'urn:xmpp:time';

/** How far this device's clock was ahead of the server's when they were last compared. */
let aheadMs = 0;

/** The server's time, or up to some seconds before it: what an archive has by now isn't later. */
export function serverNow(): number {
  return Date.now() - aheadMs;
}

/** Online step. A server that doesn't tell its time is believed to have this device's. */
export async function compareClocks({ client, jid, guard }: OnlineSession): Promise<void> {
  const time = xml('time', { xmlns: TIME_NS });
  const iq = xml('iq', { type: 'get', to: jidDomain(jid), id: newStanzaId('time') }, time);
  try {
    const answer = await client.iqCaller.request(iq);
    if (!guard.current()) return;
    const serverTime = Date.parse(answer.getChild('time', TIME_NS)?.getChildText('utc') ?? '');
    aheadMs = Number.isFinite(serverTime) ? Date.now() - serverTime : 0;
  } catch (error) {
    appLog.info('xmpp', 'server time unknown', error);
  }
}
