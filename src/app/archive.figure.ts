import { beforeAll, vi } from 'vitest';
import { figure, timed } from '../../bench/figure';
import { NS, newStanzaId, xml } from '../chats/stanza';
import { startDevice } from '../omemo/testing/devices';
import { cryptoWorker } from '../omemo/worker-client';
import type { XmppClient } from '../session/client';
import { connectXmpp } from '../session/connection';
import { connectPeer, householdAccounts, startServer, type TestAccount } from '../session/testing';
import { leave, logIn, messagesWith, startClient } from './testing/client';

const MESSAGES = 1500;
const PAGE_SIZE = 60;
const LIMIT = { timeout: 120_000, interval: 5 };

let mama: TestAccount;
let papa: TestAccount;
let reader: XmppClient;
/** As they were before the messages came. */
let keys: Awaited<ReturnType<typeof cryptoWorker.exportIdentitySnapshot>>;
let syncPoint: string;

beforeAll(async () => {
  // The test runner carries every line to its own console, which costs more than all else.
  for (const method of ['debug', 'info', 'log'] as const) console[method] = () => {};
  const server = await startServer();
  ({ mama, papa } = await householdAccounts(server));
  startClient();
  await logIn(mama);
  const phone = await startDevice(papa, 'phone');
  await phone.write(mama.jid, 'Первый');
  await vi.waitFor(() => messagesWith(papa).length === 1 || Promise.reject(), LIMIT);
  await leave();
  syncPoint = localStorage.getItem(`ruredazidar-mam-sync:${mama.jid}`) ?? '';
  keys = await cryptoWorker.exportIdentitySnapshot(mama.jid);
  for (let index = 0; index < MESSAGES; index++) await phone.write(mama.jid, `Текст ${index}`);
  await phone.stop();
  reader = await connectPeer(mama, 'reader');
}, 300_000);

figure('archive.1500', {
  rounds: 3,
  baseline: () => timed(readArchive),
  async value() {
    localStorage.setItem(`ruredazidar-mam-sync:${mama.jid}`, syncPoint);
    if (keys) await cryptoWorker.restoreIdentitySnapshot(mama.jid, keys);
    await connectXmpp(mama);
    const start = performance.now();
    await vi.waitFor(() => messagesWith(papa).length >= MESSAGES || Promise.reject(), LIMIT);
    const passedMs = performance.now() - start;
    await leave();
    return passedMs;
  },
});

/** The least that the server needs to send the same messages. */
async function readArchive(): Promise<void> {
  const after = JSON.parse(syncPoint).lastId;
  for (let next: string | undefined = after; next; ) {
    const set = xml(
      'set',
      { xmlns: NS.RSM },
      xml('max', null, PAGE_SIZE),
      xml('after', null, next),
    );
    const query = xml('query', { xmlns: NS.MAM, queryid: 'bench' }, set);
    const answer = await reader.iqCaller.request(
      xml('iq', { type: 'set', id: newStanzaId('bench') }, query),
    );
    const fin = answer.getChild('fin', NS.MAM);
    next = fin?.attrs.complete
      ? undefined
      : fin?.getChild('set')?.getChildText('last') || undefined;
  }
}
