import { announceMissed } from '../../alerts/incoming-message';
import { currentAccount, perAccount } from '../../chats/account';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { appLog } from '../../platform/log';
import { runSteps } from '../../platform/steps';
import { submittedForm } from '../../session/data-form';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { getXmpp, type XmppClient } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { messagingPlan } from '../plan';

const PUBSUB_EVENT_NS = 'http://jabber.org/protocol/pubsub#event';

/** Else the user's contacts could read with whom they talk, and when. */
const FOR_NOBODY_ELSE = { 'pubsub#access_model': 'whitelist' };
/** One item per chat, kept for all own devices. */
const NODE_OPTIONS = {
  'pubsub#persist_items': 'true',
  'pubsub#max_items': 'max',
  'pubsub#send_last_published_item': 'never',
  ...FOR_NOBODY_ELSE,
};

type NodeOptions = Partial<typeof NODE_OPTIONS> | null;

interface DisplayedSyncItem {
  peer: BareJid;
  stanzaId: string;
}

/** What this account's devices know of each other, by chat. */
const known = perAccount(() => ({
  /** What stands in the node, as far as this device knows. */
  published: new Map<string, string>(),
  /** What is on its way there. */
  leaving: new Map<string, { client: XmppClient; stanzaId: string }>(),
  /** Read marks whose message is not loaded yet; older ones may come after newer ones. */
  pending: new Map<string, [peer: BareJid, stanzaId: string]>(),
  wasReconfigured: false,
  /** The node shows nobody else what stands in it. */
  isClosed: false,
  /** The connection whose marks have been read. */
  upToDate: null as SessionGuard | null,
}));

/** The chats that were read further than the server is known to have heard. */
const untold = perAccount(({ record }) => record('orvanta.untoldReads.v1:', readChats));

/** Those that can be told now: of the others it isn't known yet how far another device has come. */
export function chatsToTell(): BareJid[] {
  const waiting = [...known().pending.values()].map(([peer]) => peer);
  return untold()
    .read()
    .filter((chat) => !waiting.includes(chat));
}

/** Tells the own other devices up to which message a chat was read. Never fails. */
export async function publishDisplayedSync(
  peer: BareJid,
  stanzaId: string,
  { group = false }: { group?: boolean } = {},
): Promise<void> {
  const client = getXmpp();
  const { jid: account } = currentAccount();
  const { published, leaving } = known();
  if (!account || !stanzaId) return;
  const isKnown = published.get(peer) === stanzaId;
  noteUntold(peer, !isKnown);
  const last = leaving.get(peer);
  if (!client || isKnown || (last?.client === client && last.stanzaId === stanzaId)) return;

  const item = { peer, stanzaId, by: group ? peer : account };
  const leave = { client, stanzaId };
  leaving.set(peer, leave);
  // An older mark that is tried again must not come after a newer one.
  const isNewest = () => leaving.get(peer) === leave;
  const isTaken = await publishItem(client, item, isNewest);
  if (!isNewest()) return;
  leaving.delete(peer);
  if (!isTaken) return;
  published.set(peer, stanzaId);
  noteUntold(peer, false);
}

function noteUntold(peer: BareJid, isUntold: boolean): void {
  const chats = untold();
  const noted = chats.read();
  if (noted.includes(peer) === isUntold) return;
  chats.write(isUntold ? [...noted, peer] : noted.filter((chat) => chat !== peer));
}

async function publishItem(
  client: XmppClient,
  item: DisplayedSyncItem & { by: string },
  isWanted: () => boolean,
): Promise<boolean> {
  const { peer } = item;
  const publish = (options: NodeOptions = NODE_OPTIONS) =>
    client.iqCaller.request(publishIq(item, options));
  try {
    await publish();
    appLog.info('mam', 'MDS опубликован', { peer });
    return true;
  } catch (error) {
    appLog.warn('mam', 'MDS с publish-options не прошёл', error);
  }
  if (isWanted() && (await reconfigureMdsNode(client))) {
    try {
      await publish();
      appLog.info('mam', 'MDS опубликован после перенастройки узла', { peer });
      return true;
    } catch (error) {
      appLog.warn('mam', 'MDS не прошёл и после перенастройки', error);
    }
  }
  if (!isWanted()) return false;
  try {
    // Some servers know no options at all.
    await publish(known().isClosed ? null : FOR_NOBODY_ELSE);
    appLog.warn('mam', 'MDS записан без настроек хранения – узел может хранить мало');
    return true;
  } catch (error) {
    appLog.warn('mam', 'MDS опубликовать не удалось', error);
    return false;
  }
}

/** Online step: reads what the own other devices published. Never fails. */
export async function fetchDisplayedSync(): Promise<void> {
  const client = getXmpp();
  if (!client) return;
  const guard = sessionGuard();
  const query = xml('items', { node: NS.MDS_DISPLAYED });
  const pubsub = xml('pubsub', { xmlns: NS.PUBSUB }, query);
  try {
    const answer = await client.iqCaller.request(
      xml('iq', { type: 'get', id: newStanzaId('mdsq') }, pubsub),
    );
    if (!guard.current()) return;
    const count = takeItems(answer.getChild('pubsub', NS.PUBSUB)?.getChild('items'));
    appLog.info('mam', 'MDS прочитан при входе', { count });
  } catch (error) {
    appLog.info('mam', 'MDS-узел не прочитан', error);
  }
  if (!guard.current()) return;
  known().upToDate = guard;
  announceMissed();
}

/** Message route: another own device has read a chat. */
export function handleDisplayedSyncEvent(message: XmlElement): boolean {
  const items = message.getChild('event', PUBSUB_EVENT_NS)?.getChild('items');
  if (items?.attrs.node !== NS.MDS_DISPLAYED) return false;
  const { from } = message.attrs;
  // Anyone can send such an event, but only the own account knows what its user has read.
  if (!from || bareJid(from) === currentAccount().jid) takeItems(items);
  else appLog.warn('mam', 'foreign displayed sync rejected', { from });
  return true;
}

/** Up to where the account's devices have read a chat, as far as this one has heard. */
export function lastDisplayed(peer: BareJid): string | undefined {
  return known().published.get(peer);
}

/** Marks a chat read up to a message, at once or when that message is loaded. */
export function applyDisplayedSync(peer: BareJid, stanzaId: string): void {
  const { pending } = known();
  const key = `${peer} ${stanzaId}`;
  if (useSession.getState().markReadUpTo(peer, stanzaId)) {
    pending.delete(key);
    appLog.info('mam', 'MDS применён', { peer });
  } else if (!pending.has(key)) {
    pending.set(key, [peer, stanzaId]);
    appLog.debug('mam', 'MDS отложен – сообщения ещё нет', { peer });
  }
}

/**
 * Tries the waiting read marks again, after messages were loaded. What is unread even so, the user
 * hears of.
 */
export function applyPendingDisplayedSync(): void {
  for (const [peer, stanzaId] of [...known().pending.values()]) applyDisplayedSync(peer, stanzaId);
  if (known().upToDate?.current()) announceMissed();
}

function readChats(stored: unknown): readonly BareJid[] {
  return Array.isArray(stored)
    ? stored.filter((chat) => typeof chat === 'string').map(bareJid)
    : [];
}

function takeItems(items: XmlElement | undefined): number {
  const marks = (items?.getChildren('item') ?? []).flatMap(parseDisplayedSyncItem);
  for (const { peer, stanzaId } of marks) {
    known().published.set(peer, stanzaId);
    applyDisplayedSync(peer, stanzaId);
    void runSteps(messagingPlan.readElsewhere, peer);
  }
  return marks.length;
}

function parseDisplayedSyncItem(item: XmlElement): DisplayedSyncItem[] {
  const displayed = item.getChild('displayed', NS.MDS_DISPLAYED);
  const stanzaId = displayed?.getChild('stanza-id', NS.SID)?.attrs.id;
  const peer = bareJid(item.attrs.id ?? '');
  return peer && stanzaId ? [{ peer, stanzaId }] : [];
}

/** Gives an old node the options that a publish with options asks for; tried once. */
async function reconfigureMdsNode(client: XmppClient): Promise<boolean> {
  const state = known();
  if (state.wasReconfigured) return false;
  state.wasReconfigured = true;
  for (const options of [NODE_OPTIONS, FOR_NOBODY_ELSE]) {
    const form = submittedForm(`${NS.PUBSUB}#node_config`, options);
    const configure = xml('configure', { node: NS.MDS_DISPLAYED }, form);
    const pubsub = xml('pubsub', { xmlns: NS.PUBSUB_OWNER }, configure);
    try {
      await client.iqCaller.request(xml('iq', { type: 'set', id: newStanzaId('mdscfg') }, pubsub));
      appLog.info('mam', 'узел MDS перенастроен');
      state.isClosed = true;
      return true;
    } catch (error) {
      appLog.warn('mam', 'перенастроить узел MDS не вышло', error);
      // The line has lost it, and until it is done no mark can be published.
      if (!(error instanceof StanzaRefusal)) state.wasReconfigured = false;
    }
  }
  return false;
}

function publishIq(
  { peer, stanzaId, by }: DisplayedSyncItem & { by: string },
  options: NodeOptions,
): XmlElement {
  const mark = xml('stanza-id', { xmlns: NS.SID, id: stanzaId, by });
  const displayed = xml('displayed', { xmlns: NS.MDS_DISPLAYED }, mark);
  const publish = xml('publish', { node: NS.MDS_DISPLAYED }, xml('item', { id: peer }, displayed));
  const form = options && submittedForm(`${NS.PUBSUB}#publish-options`, options);
  const wanted = form && xml('publish-options', null, form);
  const pubsub = xml('pubsub', { xmlns: NS.PUBSUB }, publish, wanted);
  return xml('iq', { type: 'set', id: newStanzaId('mds') }, pubsub);
}
