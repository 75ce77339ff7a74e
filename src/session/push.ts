import { NS, newStanzaId, xml } from '../chats/stanza';
import { type BareJid, bareJid } from '../common/jid';
import { BuildConfig } from '../platform/build';
import { appLog } from '../platform/log';
import { getLocalJid, getXmpp } from './runtime';

const PUSH_NS = 'urn:orvanta:push:0';

/** Wakes the phones of somebody who is being called. The gateway can't read what is sealed. */
export async function wakePeerForCall(
  peer: BareJid,
  sid: string,
  media: readonly string[],
): Promise<void> {
  const to = BuildConfig.pushGateway;
  const client = getXmpp();
  if (!client || !to) return;
  const call = xml(
    'call',
    { xmlns: PUSH_NS },
    xml('to', null, peer),
    xml('from', null, bareJid(getLocalJid() ?? '')),
    xml('sid', null, sid),
    xml('media', null, media.join(',')),
  );
  const hints = ['no-store', 'no-permanent-store'].map((hint) => xml(hint, { xmlns: NS.HINTS }));
  try {
    await client.send(
      xml('message', { type: 'chat', to, id: newStanzaId('callwake') }, call, hints),
    );
    appLog.info('push', 'call wake sent', { peer, sid });
  } catch (error) {
    appLog.warn('push', 'call wake failed', error);
  }
}
