import { serverNow } from '../../chats/server-clock';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { isRecord } from '../../common/record';
import { omemoManager } from '../../omemo/manager';
import type { MessageEncryption } from '../../omemo/message-encryption';
import { Failure } from '../../platform/failure';
import { getLocalJid, requireXmpp } from '../../session/runtime';
import { createEnvelopes, type Envelope, hasBoundedPayload } from '../../signals/envelopes';
import { CABIN_WATCH_NS } from '../../signals/kinds';
import { findRoom, personBehind, readersOf, whenOccupantIsKnown } from '../../signals/people';
import type { WatchNews } from './state';
import { readWatchState, writeWatchState } from './wire';

const WATCH_PAYLOAD_MAX_BYTES = 16_384;

/** The keys stand in the order in which all clients write them. */
interface WatchRecord extends Envelope {
  kind: 'cabin-watch';
  room: string;
  state: Record<string, unknown>;
}

/** Keeps what a cabin watches among its members. */
export function createWatchSeals(encryption: MessageEncryption, now = serverNow) {
  const envelopes = createEnvelopes(encryption, now, {
    name: 'Cabin movie',
    tooLong: 'film_too_long',
    notSealed: 'film_not_sealed',
    maxBytes: WATCH_PAYLOAD_MAX_BYTES,
  });

  return {
    /** The children of a message to the room. */
    async sealWatchState(room: BareJid, news: WatchNews): Promise<XmlElement[]> {
      const ownJid = getLocalJid();
      const contact = findRoom(room);
      if (!ownJid || !contact?.mucNick) throw new Failure('cabin_not_entered');
      const issuedAt = now();
      const record: WatchRecord = {
        v: 1,
        kind: 'cabin-watch',
        room,
        sender: bareJid(ownJid),
        issuedAt,
        nonce: crypto.randomUUID(),
        state: writeWatchState(news, { by: contact.mucNick, issuedAt }),
      };
      const encrypted = await envelopes.seal(record, room, { members: readersOf(contact) });
      return [encrypted, xml('watch', { xmlns: CABIN_WATCH_NS, encrypted: '1' })];
    },

    /** Fails on every mismatch. `leader` is the nick of whoever leads the music now. */
    async openWatchState(message: XmlElement, leader: string): Promise<WatchNews> {
      const { from = '', type } = message.attrs;
      const encrypted = message.getChild('encrypted', NS.OMEMO);
      const isSealed = message.getChild('watch', CABIN_WATCH_NS)?.attrs.encrypted === '1';
      if (type !== 'groupchat' || !isSealed || !encrypted || !hasBoundedPayload(encrypted)) {
        throw new Error('Unencrypted cabin movie rejected');
      }
      await whenOccupantIsKnown(from);
      const sender = findRoom(from) && personBehind(from);
      if (!sender) throw new Error('Unknown cabin movie identity');
      const { state, issuedAt } = await envelopes.open({
        message,
        sender,
        isMeant: (record): record is WatchRecord => isOfRoom(record, bareJid(from)),
      });
      const news = readWatchState(state, { by: jidResource(from), issuedAt }, leader);
      if (!news) throw new Error('Invalid encrypted cabin movie state');
      return news;
    },
  };
}

const seals = createWatchSeals(omemoManager);
export const { openWatchState } = seals;

/** To everybody in the cabin, unless `life` has ended meanwhile. */
export async function sendWatchState(
  room: BareJid,
  news: WatchNews,
  life: AbortSignal,
): Promise<void> {
  const client = requireXmpp();
  const sealed = await seals.sealWatchState(room, news);
  if (!life.aborted) await client.send(toRoom(room, sealed));
}

/** Asks what is watched there. That says nothing to anybody, so it isn't sealed. */
export async function requestWatchState(room: BareJid): Promise<void> {
  await requireXmpp().send(toRoom(room, [xml('watch-req', { xmlns: CABIN_WATCH_NS })]));
}

function toRoom(room: BareJid, children: XmlElement[]): XmlElement {
  const hint = xml('no-store', { xmlns: NS.HINTS });
  return xml('message', { type: 'groupchat', to: room, id: newStanzaId('cw') }, ...children, hint);
}

function isOfRoom(record: Envelope, from: BareJid): boolean {
  const { kind, room, state } = record as Partial<WatchRecord>;
  return kind === 'cabin-watch' && room === from && isRecord(state);
}
