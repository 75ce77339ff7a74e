import { figure, timed } from '../../../bench/figure';
import { conversationKey } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatMessage, MessageMap } from '../../chats/types';
import { cryptoWorker } from '../../omemo/worker-client';
import { watchTasks } from '../../platform/testing/watch-tasks';
import { importHistory } from '../archive/history-transfer';
import { buildBackupFile, openBackupFile } from './backup-file';
import { formatBackupFile, parseBackupFile } from './file-text';

const ME = 'mama@bench.test';
const PASSWORD = 'синий чайник';
const IDLE_MS = 2_000;
const CHATS = 40;
const MESSAGES = 5_200;
const WORDS = (
  'купи хлеб молоко вечером завтра утром бабушка дача поезд опять забыла ключи под ковриком ' +
  'позвони когда приедешь ужин в семь не задерживайся погода хорошая возьми зонт целую'
).split(' ');

let history: MessageMap | undefined;
let text: Blob | undefined;

figure('backup.100mb', {
  rounds: 3,
  baseline: () => timed(packAndUnpack),
  value: async () => (await writeAndRead(timed)).reduce((sum, ms) => sum + ms),
});
figure('backup.100mb.task', {
  rounds: 3,
  // The page does nothing: whatever it packed itself would hold it up later, while that is freed.
  baseline: () => longestTask(() => new Promise((resolve) => setTimeout(resolve, IDLE_MS))),
  value: async () => Math.max(...(await writeAndRead(longestTask))),
});

async function longestTask(work: () => Promise<void>): Promise<number> {
  prepare();
  await new Promise((resolve) => setTimeout(resolve, 500));
  const watch = watchTasks();
  await work();
  return watch.stop();
}

/** Measures both halves. That the chats come and go at once before them is no part of either. */
async function writeAndRead(
  measure: (work: () => Promise<void>) => Promise<number>,
): Promise<number[]> {
  useSession.setState({ messages: prepare().history });
  await cryptoWorker.workerEnsureIdentity(ME);
  let file = new Blob();
  const writing = await measure(async () => {
    file = formatBackupFile(await buildBackupFile(PASSWORD));
  });
  useSession.setState({ messages: {} });
  const reading = await measure(async () => {
    const { chats } = await openBackupFile({ password: PASSWORD }, await parseBackupFile(file));
    const { added } = await importHistory(chats);
    if (added !== CHATS * MESSAGES) throw new Error(`${added} messages came back`);
  });
  return [writing, reading];
}

async function packAndUnpack(): Promise<void> {
  const packing = prepare().text.stream().pipeThrough(new CompressionStream('gzip'));
  const packed = await new Response(packing).blob();
  const unpacking = packed.stream().pipeThrough(new DecompressionStream('gzip'));
  await unpacking.pipeTo(new WritableStream());
}

function prepare(): { history: MessageMap; text: Blob } {
  if (!history || !text) {
    useSession.getState().setOnline(`${ME}/bench`);
    history = Object.fromEntries(Array.from({ length: CHATS }, (_, chat) => makeChat(chat)));
    text = new Blob(Object.values(history).map((list) => JSON.stringify(list)));
    console.log(`${Math.round(text.size / 1e6)} MB of history`);
  }
  return { history, text };
}

function makeChat(chat: number): [string, readonly ChatMessage[]] {
  const peer = `person${chat}@bench.test`;
  const messages = Array.from({ length: MESSAGES }, (_, at): ChatMessage => {
    const id = crypto.randomUUID();
    const words = Array.from({ length: 12 }, () => WORDS[Math.floor(Math.random() * WORDS.length)]);
    const body = `${words.join(' ')}.`;
    const ts = 1_700_000_000_000 + at * 60_000;
    const stanzaIds = [{ by: ME, id: `${ts}-${at}` }];
    const fields = { encrypted: true, authenticatedSender: peer, originId: id, stanzaIds };
    return { id, from: peer, to: ME, body, ts, mine: false, ...fields };
  });
  return [conversationKey(ME, peer), messages];
}
