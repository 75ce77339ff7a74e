import { beforeAll } from 'vitest';
import { figure, timed } from '../../../bench/figure';
import { NS, parseXml, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import type { XmppClient } from '../../session/client';
import { connectXmpp } from '../../session/connection';
import { sessionGuard } from '../../session/guard';
import { sessionPlan } from '../../session/plan';
import { getXmpp } from '../../session/runtime';
import { connectPeer, householdAccounts, startServer } from '../../session/testing';
import { takeArchiveResult } from '../archive/archive-query';
import { takeChatMessage } from '../receiving/incoming';
import { loadBookmarksAndJoin } from './autojoin';
import { upsertBookmark } from './bookmarks';
import { leaveMuc } from './join';
import { handleMucPresence } from './presence';
import { isMucSendReady } from './standing';

const ROOMS = 50;
const LATENCY_MS = 50;

let rooms: BareJid[];
let client: XmppClient;

beforeAll(async () => {
  // The test runner carries every line to its own console, which costs more than all else.
  for (const method of ['debug', 'info', 'log'] as const) console[method] = () => {};
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const owner = await connectPeer(papa);
  rooms = Array.from({ length: ROOMS }, (_, index) =>
    bareJid(`room${index}@groups.${papa.domain}`),
  );
  for (const room of rooms) {
    await owner.send(xml('presence', { to: `${room}/papa` }, xml('x', { xmlns: NS.MUC })));
    const form = parseXml(`<x xmlns="jabber:x:data" type="submit">
      <field var="FORM_TYPE"><value>http://jabber.org/protocol/muc#roomconfig</value></field>
      <field var="muc#roomconfig_membersonly"><value>1</value></field>
      <field var="muc#roomconfig_whois"><value>anyone</value></field></x>`);
    const item = xml('item', { jid: mama.jid, affiliation: 'member' });
    for (const query of [
      xml('query', { xmlns: NS.MUC_OWNER }, form),
      xml('query', { xmlns: NS.MUC_ADMIN }, item),
    ]) {
      await owner.iqCaller.request(xml('iq', { type: 'set', to: room }, query));
    }
    // Whoever knows a room asks its archive for what came after that.
    const body = xml('body', null, 'Привет');
    await owner.send(xml('message', { type: 'groupchat', to: room, id: room }, body));
  }
  Object.assign(sessionPlan, {
    presence: [handleMucPresence],
    message: [takeArchiveResult, takeChatMessage],
  });
  const link = await server.openLink({ latencyMs: LATENCY_MS });
  useSettings.setState({ xmppWsUrl: link.wsUrl });
  await connectXmpp(mama);
  client = getXmpp() as XmppClient;
  for (const room of rooms) await upsertBookmark(room, room, true);
}, 120_000);

figure('rooms.join.50', {
  baseline: async () => {
    const passedMs = await timed(enterAtOnce);
    await leaveAll();
    return passedMs;
  },
  async value() {
    const jid = useSession.getState().jid ?? '';
    const passedMs = await timed(() =>
      loadBookmarksAndJoin({ client, jid, guard: sessionGuard() }),
    );
    if (!rooms.every(isMucSendReady)) throw new Error('not in all rooms');
    await leaveAll();
    return passedMs;
  },
});

/** The least that the server needs for it: everything asked in one breath. */
async function enterAtOnce(): Promise<void> {
  const answers = rooms.flatMap((room) => {
    void client.send(xml('presence', { to: `${room}/mama` }, xml('x', { xmlns: NS.MUC })));
    return ['owner', 'admin', 'member'].map((affiliation) => {
      const query = xml('query', { xmlns: NS.MUC_ADMIN }, xml('item', { affiliation }));
      return client.iqCaller.request(xml('iq', { type: 'get', to: room }, query));
    });
  });
  await Promise.all(answers);
}

async function leaveAll(): Promise<void> {
  await Promise.all(rooms.map(leaveMuc));
  await client.iqCaller.request(xml('iq', { type: 'get' }, xml('ping', { xmlns: NS.PING })));
}
