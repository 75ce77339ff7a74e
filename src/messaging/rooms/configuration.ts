import { appLog } from '../../platform/log';
import { submittedForm } from '../../session/data-form';
import { getXmpp } from '../../session/runtime';
import { NS, newStanzaId, type XmlElement, xml } from '../../session/stanza';

/**
 * What messages for everybody need: a room that outlives the evening, that shows who is behind a
 * nick, and that tells its members who the others are, present or not.
 */
const NEEDED = [
  { feature: 'muc_persistent', field: 'muc#roomconfig_persistentroom', value: '1' },
  { feature: 'muc_nonanonymous', field: 'muc#roomconfig_whois', value: 'anyone' },
  { feature: 'muc_membersonly', field: 'muc#roomconfig_membersonly', value: '1' },
] as const;

/** A new room is closed to all others until its owner has accepted the server's defaults. */
export async function unlockRoom(room: string): Promise<void> {
  try {
    await configure(room, xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' }));
  } catch (error) {
    appLog.warn('xmpp', 'muc not unlocked', { room, error });
  }
}

/** Changes what an encrypted group can't do without, where the server's defaults lack it. */
export async function completeConfiguration(room: string): Promise<void> {
  const features = await roomFeatures(room);
  const missing = NEEDED.filter(({ feature }) => !features.includes(feature));
  if (missing.length === 0) return;
  const values = Object.fromEntries(missing.map(({ field, value }) => [field, value]));
  await configure(room, submittedForm(`${NS.MUC}#roomconfig`, values));
}

/** false when there is no such room; null when nobody can tell. */
export async function mucRoomExists(room: string): Promise<boolean | null> {
  if (!getXmpp()) return null;
  try {
    await roomFeatures(room);
    return true;
  } catch (error) {
    return mucRoomIsGone(error) ? false : null;
  }
}

function mucRoomIsGone(error: unknown): boolean {
  const condition = error instanceof Error && 'condition' in error && error.condition;
  return condition === 'item-not-found' || condition === 'gone';
}

async function roomFeatures(room: string): Promise<string[]> {
  const query = xml('query', { xmlns: NS.DISCO_INFO });
  const answer = await request(
    xml('iq', { type: 'get', to: room, id: newStanzaId('rinf') }, query),
  );
  const features = answer.getChild('query', NS.DISCO_INFO)?.getChildren('feature') ?? [];
  return features.map(({ attrs }) => attrs.var ?? '');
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
