import { figure, timed } from '../../bench/figure';
import { type BareJid, bareJid } from '../common/jid';
import { conversationKey } from './conversation';
import { useSession } from './store';
import type { ChatMessage } from './types';

const ME = bareJid('anna@household.test');
const CHATS = 4;
const MESSAGES_PER_CHAT = 50_000;
const REPEATS = 20;

const peers = Array.from({ length: CHATS }, (_, index) => bareJid(`peer${index}@household.test`));
let next = 0;

function makeMessage(peer: string, isArchived: boolean): ChatMessage {
  const ts = ++next;
  const mine = ts % 2 === 0;
  return {
    id: `message-${ts}`,
    originId: `message-${ts}`,
    stanzaIds: [{ by: ME, id: `archive-${ts}` }],
    from: mine ? ME : peer,
    to: mine ? peer : ME,
    body: `Сообщение ${ts}`,
    ts,
    mine,
    receipt: mine ? 'displayed' : undefined,
    fromArchive: isArchived,
  };
}

/** A session in which 200,000 messages are loaded, all of them read. */
function fillStore(): void {
  if (next > 0) return;
  const session = useSession.getState();
  session.setOnline(`${ME}/desk`);
  session.setContacts(peers.map((jid) => ({ jid, name: jid })));
  const lists = peers.map((peer) => [
    conversationKey(ME, peer),
    Array.from({ length: MESSAGES_PER_CHAT }, () => makeMessage(peer, true)),
  ]);
  useSession.setState({ messages: Object.fromEntries(lists) });
  for (const peer of peers) session.markRead(peer);
}

/** One action took this many milliseconds; the clock is too coarse for a single one. */
async function perAction(action: (peer: BareJid, repeat: number) => void): Promise<number> {
  fillStore();
  const all = await timed(() => {
    for (let repeat = 0; repeat < REPEATS; repeat++) action(peers[repeat % CHATS] ?? ME, repeat);
  });
  return all / REPEATS;
}

const plainLists = new Map<string, readonly ChatMessage[]>();

/** What no change can do without: the chat's list once more, with the new message behind it. */
async function replaceOneList(): Promise<number> {
  fillStore();
  const { messages } = useSession.getState();
  for (const peer of peers) plainLists.set(peer, messages[conversationKey(ME, peer)] ?? []);
  return perAction((peer) => {
    plainLists.set(peer, plainLists.get(peer)?.concat([makeMessage(peer, false)]) ?? []);
  });
}

figure('store.add', {
  rounds: 15,
  baseline: replaceOneList,
  value: () =>
    perAction((peer) => {
      useSession.getState().addMessage(makeMessage(peer, false));
    }),
});

figure('store.receipt', {
  rounds: 15,
  baseline: replaceOneList,
  async value() {
    fillStore();
    const sent = Array.from({ length: REPEATS }, (_, repeat) => {
      const to = peers[repeat % CHATS] ?? ME;
      const message = { ...makeMessage(to, false), from: ME, to, mine: true, receipt: undefined };
      useSession.getState().addMessage(message);
      return message.id;
    });
    return perAction((peer, repeat) => {
      useSession.getState().updateReceipt(sent[repeat] ?? '', 'displayed', peer);
    });
  },
});
