import { currentAccount } from '../../chats/account';
import { isWrongDate, serverNow } from '../../chats/server-clock';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { type BareJid, bareJid } from '../../common/jid';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { submittedForm } from '../../session/data-form';
import type { SessionGuard } from '../../session/guard';
import { noteFetched } from '../../session/room-sender';
import { getXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { readDelay } from '../receiving/stanza-readers';
import { noteGap } from './gap';

/** One archived message. */
export interface ArchiveItem {
  /** Its id in the archive; "" when the server gives none. */
  archiveId: string;
  message: XmlElement;
  ts: number | undefined;
}

/** Some messages of an archive in their order, the oldest first. */
export interface ArchivePage {
  items: ArchiveItem[];
  /** The archive has nothing further in the direction that was asked for. */
  isComplete: boolean;
  first: string | undefined;
  last: string | undefined;
}

export interface ArchiveQuery {
  /** The room whose archive is asked; otherwise the own one. */
  room?: BareJid;
  /** Only messages with this person. */
  with?: string;
  max: number;
  after?: string;
  /**
   * Only messages from this time on, in milliseconds. Beside `after` it counts when the archive has
   * dropped that message, because servers keep them for some time only.
   */
  start?: number;
  /** "" asks for the newest page. */
  before?: string;
  /** Where the pages before this one ended, of whoever goes on from page to page. */
  visited?: Set<string>;
}

interface RunningQuery {
  items: ArchiveItem[];
  room: BareJid | undefined;
  /** Who answers. */
  archive: string;
}

const GONE = 'item-not-found';

const queries = new Map<string, RunningQuery>();

/** The account or the connection has changed, and nothing of the answer may be used. */
export class MamQueryCancelled extends Error {
  override readonly name = 'MamQueryCancelled';
}

export function checkCurrent(guard: SessionGuard): void {
  if (guard.current()) return;
  throw new MamQueryCancelled('Archive query belongs to an earlier account or connection');
}

/** Message route: collects the results of a query that runs. */
export function takeArchiveResult(stanza: XmlElement): boolean {
  const result = stanza.getChild('result', NS.MAM);
  if (!result) return false;
  const query = queries.get(result.attrs.queryid ?? '');
  const from = bareJid(stanza.attrs.from || currentAccount().jid);
  const forwarded = result.getChild('forwarded', NS.FORWARD);
  const message = forwarded?.getChild('message');
  // Anyone may send a stanza that looks like a result, and could put words into others' mouths.
  if (query?.archive === from && forwarded && message && isOf(query, message)) {
    const stamp = readDelay(forwarded.getChild('delay', NS.DELAY));
    // Whatever comes after it in its chat would get such a date as well.
    const ts = stamp !== undefined && isWrongDate(stamp) ? serverNow() : stamp;
    const item = { archiveId: result.attrs.id ?? '', message, ts };
    query.items.push(query.room ? asRepeated(query.room, item) : item);
  } else {
    appLog.debug('mam', 'result for unknown query', { from });
  }
  return true;
}

/** Fails with a `StanzaRefusal`, without an answer, or when the session has changed. */
export async function queryArchive(query: ArchiveQuery, guard: SessionGuard): Promise<ArchivePage> {
  const client = getXmpp();
  const { jid } = currentAccount();
  if (!client || !jid) throw new Failure('no_line');
  const queryId = newStanzaId('mam');
  const room = query.room && query.room;
  const running: RunningQuery = { items: [], room, archive: room ?? jid };
  queries.set(queryId, running);
  try {
    const answer = await client.iqCaller.request(queryIq(queryId, query));
    checkCurrent(guard);
    const fin = answer.getChild('fin', NS.MAM) ?? answer.getChild('query', NS.MAM)?.getChild('fin');
    const set = fin?.getChild('set', NS.RSM);
    const first = set?.getChildText('first') || undefined;
    const last = set?.getChildText('last') || undefined;
    const end = query.before === undefined ? last : first;
    // Whoever went on after a page that leads nowhere, or back, would go in a circle for ever.
    const { after, visited = new Set() } = query;
    const isCircle = end !== undefined && (end === after || visited.has(end));
    if (end !== undefined) visited.add(end);
    return {
      items: running.items,
      isComplete: isCircle || ['true', '1'].includes(fin?.attrs.complete ?? ''),
      first,
      last,
    };
  } catch (error) {
    checkCurrent(guard);
    const isGone = error instanceof StanzaRefusal && error.condition === GONE;
    if (isGone && query.after && query.start !== undefined) {
      const page = await queryArchive({ ...query, after: undefined }, guard);
      noteGap(query.room, query.start, page.items[0]?.ts);
      return page;
    }
    // The oldest are dropped first, so nothing stands before that one any more.
    if (isGone && query.before) {
      return { items: [], isComplete: true, first: undefined, last: undefined };
    }
    throw error;
  } finally {
    queries.delete(queryId);
  }
}

/** A room on another server could else write into any chat, in anybody's name. */
function isOf({ room }: RunningQuery, { attrs }: XmlElement): boolean {
  return !room || (attrs.type === 'groupchat' && bareJid(attrs.from ?? '') === room);
}

/** The message as the room would repeat it to somebody who enters. */
function asRepeated(room: BareJid, { message, archiveId, ts }: ArchiveItem): ArchiveItem {
  const stamp = ts === undefined ? undefined : new Date(ts).toISOString();
  const repeated = xml(
    'message',
    message.attrs,
    message.children,
    xml('delay', { xmlns: NS.DELAY, from: room, stamp }),
    archiveId && xml('stanza-id', { xmlns: NS.SID, by: room, id: archiveId }),
  );
  noteFetched(repeated);
  return { archiveId, message: repeated, ts };
}

function queryIq(queryid: string, { room, start, max, after, before, ...query }: ArchiveQuery) {
  return xml(
    'iq',
    { type: 'set', to: room, id: newStanzaId('mamiq') },
    xml(
      'query',
      { xmlns: NS.MAM, queryid },
      submittedForm(NS.MAM, {
        with: query.with || undefined,
        start: after || start === undefined ? undefined : new Date(start).toISOString(),
      }),
      xml(
        'set',
        { xmlns: NS.RSM },
        xml('max', null, max),
        after && xml('after', null, after),
        before !== undefined && xml('before', null, before),
      ),
    ),
  );
}
