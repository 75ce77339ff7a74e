import { distrustPageClock, noteServerTime } from '../chats/server-clock';
import { newStanzaId, xml } from '../chats/stanza';
import { jidDomain } from '../common/jid';
import { appLog } from '../platform/log';
import { sessionGuard } from './guard';
import { getLocalJid, getXmpp } from './runtime';
import { StanzaRefusal } from './stanza-refusal';

const TIME_NS = 'urn:xmpp:time';

/** Online step. A server that doesn't tell its time is believed to have this device's. */
export async function compareClocks(): Promise<void> {
  const client = getXmpp();
  const jid = getLocalJid();
  if (!client || !jid) return;
  const guard = sessionGuard();
  const time = xml('time', { xmlns: TIME_NS });
  const iq = xml('iq', { type: 'get', to: jidDomain(jid), id: newStanzaId('time') }, time);
  try {
    const answer = await client.iqCaller.request(iq);
    if (guard.current()) noteServerTime(answer.getChild('time', TIME_NS)?.getChildText('utc'));
  } catch (error) {
    appLog.info('xmpp', 'server time unknown', error);
    if (error instanceof StanzaRefusal && guard.current()) noteServerTime(undefined);
  }
}

export function compareClocksAfterSleep(): void {
  distrustPageClock();
  void compareClocks();
}
