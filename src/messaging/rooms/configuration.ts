import { appLog } from '../../platform/log';
import { submittedForm } from '../../session/data-form';
import { getXmpp } from '../../session/runtime';
import { NS, newStanzaId, type XmlElement, xml } from '../../session/stanza';

/**
 * What messages for everybody need: a room that outlives the evening, that shows who is behind a
 * nick, and that tells its members who the others are, present or not.
 */
const NEEDED = {
  'muc#roomconfig_persistentroom': '1',
  'muc#roomconfig_whois': 'anyone',
  'muc#roomconfig_membersonly': '1',
};

/**
 * A new room is closed to all others until its owner has configured it. Where the server refuses
 * what is needed, it keeps its defaults: the room works without this too, only not as well.
 */
export async function configureNewRoom(room: string): Promise<void> {
  const defaults = xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' });
  for (const form of [submittedForm(`${NS.MUC}#roomconfig`, NEEDED), defaults]) {
    try {
      await configure(room, form);
      return;
    } catch (error) {
      appLog.warn('xmpp', 'muc not configured', { room, error });
    }
  }
}

/** false when there is no such room; null when nobody can tell. */
export async function mucRoomExists(room: string): Promise<boolean | null> {
  if (!getXmpp()) return null;
  try {
    const query = xml('query', { xmlns: NS.DISCO_INFO });
    await request(xml('iq', { type: 'get', to: room, id: newStanzaId('rinf') }, query));
    return true;
  } catch (error) {
    return mucRoomIsGone(error) ? false : null;
  }
}

function mucRoomIsGone(error: unknown): boolean {
  const condition = error instanceof Error && 'condition' in error && error.condition;
  return condition === 'item-not-found' || condition === 'gone';
}

async function configure(room: string, form: XmlElement): Promise<void> {
  const query = xml('query', { xmlns: NS.MUC_OWNER }, form);
  await request(xml('iq', { type: 'set', to: room, id: newStanzaId('mcfg') }, query));
}

async function request(iq: XmlElement): Promise<XmlElement> {
  const client = getXmpp();
  if (!client) throw new Error('Not connected');
  return client.iqCaller.request(iq);
}
