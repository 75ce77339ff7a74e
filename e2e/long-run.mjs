// An application stays open while its household talks: `node e2e/long-run.mjs --messages 3000`. Tells
// what it costs at the beginning, at the end, and started again with the same chats. In between no tool
// is at its page, because tools hold on to what they have seen.
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { chromium } from 'playwright-core';
import { runnerImport } from 'vite';
import { findChromium, QUIET_BROWSER_FLAGS } from '../scripts/chromium.mjs';
import { buildClient, openDevice } from './random-run.mjs';

const load = async (file) => (await runnerImport(new URL(file, import.meta.url).pathname)).module;
const removeBuild = (await load('build.ts')).setup();
const { doAsAsked, endAll, launch, logInAsNew, openChat, startServer } = await load('app.ts');

const USERS = ['papa', 'mama', 'olya'];
/** They fill the list and say nothing. */
const ACQUAINTANCES = Array.from({ length: 40 }, (_, at) => `friend${at}`);
/** Until then the log and the places for used keys are filling. */
const FIRST_MESSAGES = 1000;
const BATCH = 20;
/** After so many batches the line breaks. */
const BATCHES_PER_BREAK = 25;
const BREAK_MS = 1_000;
const LETTERS = 40;
const OPENED_CHATS = 10;

const { values } = parseArgs({ options: { messages: { type: 'string', default: '3000' } } });
const messages = Number(values.messages);
const server = await startServer(USERS, 'secret', { isFrugal: false });
const jidOf = (user) => `${user}@${server.domain}`;
const client = await buildClient();
const browser = await chromium.launch({
  executablePath: findChromium() ?? undefined,
  args: [...QUIET_BROWSER_FLAGS, ...server.chromiumFlags],
});
const link = await server.openLink();
let program = launch({ flags: link.chromiumFlags });
try {
  const people = await startHousehold();
  await startAgain();
  const empty = await measure('without messages');
  await talk(people, FIRST_MESSAGES);
  const begin = await measure('at the beginning');
  await lookIntoSettings();
  await talk(people, messages);
  const end = await measure('at the end');
  await startAgain();
  const again = await measure('started again');
  const each = (bytes, count) => `${(bytes / 1024 / count).toFixed(2)} KB`;
  const stored = each(again - empty, FIRST_MESSAGES + messages);
  console.log(`a message that came live: ${each(end - begin, messages)}, from the disk: ${stored}`);
} catch (error) {
  console.error(error);
  process.exitCode = 1;
}
await browser.close();
await endAll();
await client.remove();
removeBuild();
process.exit();

/** The application is papa's. Gives the devices of the others. */
async function startHousehold() {
  for (const user of USERS) {
    const names = [...(user === 'papa' ? ACQUAINTANCES : []), ...USERS];
    const others = names.filter((name) => name !== user);
    const contacts = others.map((name) => ({ jid: jidOf(name), name, subscription: 'both' }));
    await server.addContacts(user, contacts);
  }
  const page = await program.page();
  await logInAsNew(page, 'papa', 'secret');
  while (!program.log().includes('MARKER|OMEMO_READY')) await sleep(100);
  const people = [];
  for (const user of ['mama', 'olya']) {
    const how = { browser, server, folder: client.folder, kind: 'browser', log: console.log };
    const device = await openDevice({ ...how, user });
    await device.start();
    await device.call('approve', [jidOf('papa')]);
    people.push(device);
  }
  for (const device of people) await say(device, 1);
  for (const user of ['mama', 'olya']) {
    await openChat(page, user);
    await doAsAsked(page);
  }
  return people;
}

async function startAgain() {
  await program.quit();
  program = launch({ home: program.home, flags: link.chromiumFlags });
  const page = await program.page();
  await page.locator('.chat-row', { hasText: 'mama' }).waitFor();
  // Until all chats are there, and the login has no more to do.
  await sleep(5_000);
  await page.evaluate(useByItself);
  await page.context().browser().close();
}

/** In the page: the user turns from chat to chat, reads and answers. */
function useByItself() {
  let turn = 0;
  globalThis.user = setInterval(() => {
    const name = ['mama', 'olya'][turn++ % 2];
    const rows = [...document.querySelectorAll('.chat-row')];
    rows.find((row) => row.textContent.includes(name))?.click();
    setTimeout(() => {
      document.querySelector('.composer textarea')?.focus();
      document.execCommand('insertText', false, 'Хорошо');
      document.querySelector('.composer-send')?.click();
    }, 500);
  }, 2_000);
}

/** What a dialog leaves behind belongs to the costs of a long day. */
async function lookIntoSettings() {
  const page = await program.page();
  await page.evaluate(() => clearInterval(globalThis.user));
  await page.getByRole('button', { name: /паспорт$/ }).click();
  await page.getByRole('button', { name: 'Параметры', exact: true }).click();
  await page.getByRole('dialog', { name: 'Параметры' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: /^Чаты/ }).click();
  await page.evaluate(useByItself);
  await page.context().browser().close();
}

/** Everybody talks to papa at the same time, and now and then his line breaks. */
async function talk(people, count) {
  const startedAt = Date.now();
  const batches = Math.ceil(count / people.length / BATCH);
  for (let batch = 1; batch <= batches; batch++) {
    await Promise.all(people.map((device) => say(device, BATCH)));
    if (batch % BATCHES_PER_BREAK > 0) continue;
    link.cut();
    await sleep(BREAK_MS);
    link.restore();
  }
  console.log(`${count} messages in ${Math.round((Date.now() - startedAt) / 1000)} s`);
}

/** Some texts, a reaction and an edit; resolves when all of it has left. */
async function say(device, count) {
  const papa = jidOf('papa');
  for (let text = 1; text <= count; text++) {
    await device.call('act', 'write', papa, `Купи, пожалуйста, хлеба и молока: ${text}`, 0);
  }
  await device.call('act', 'react', papa, '', Math.random());
  while (!(await device.call('isSettled'))) await sleep(20);
  await device.call('act', 'edit', papa, 'Уже не надо', Math.random());
}

/** Prints what the application costs now, and gives the bytes that its page holds. */
async function measure(when) {
  // What has just come is still being written.
  await sleep(5_000);
  const page = await program.page();
  await page.evaluate(() => clearInterval(globalThis.user));
  await openChat(page, 'olya');
  const tools = await page.context().newCDPSession(page);
  await tools.send('Performance.enable');
  for (let round = 0; round < 3; round++) await tools.send('HeapProfiler.collectGarbage');
  const read = async () => {
    const { metrics } = await tools.send('Performance.getMetrics');
    return Object.fromEntries(metrics.map(({ name, value }) => [name, value]));
  };
  /** The time that the page itself takes for one of these steps, drawing included. */
  const timeOf = async (count, step) => {
    const before = await read();
    for (let at = 0; at < count; at++) {
      await step(at);
      await page.evaluate(
        () => new Promise((done) => requestAnimationFrame(() => setTimeout(done))),
      );
    }
    const after = await read();
    return (((after.TaskDuration - before.TaskDuration) * 1000) / count).toFixed(1);
  };
  const { JSHeapUsedSize: held, Nodes: nodes, JSEventListeners: listeners } = await read();
  const opening = await timeOf(OPENED_CHATS, (at) => openChat(page, ['mama', 'olya'][at % 2]));
  await page.locator('.composer textarea').focus();
  const letter = await timeOf(LETTERS, () => page.keyboard.insertText('я'));
  await page.locator('.composer textarea').fill('');
  const megabytes = (bytes) => `${(bytes / 2 ** 20).toFixed(1)} MB`;
  console.log(
    `${when}: page ${megabytes(held)}, all processes ${megabytes(program.memoryBytes())},`,
    `${nodes} nodes, ${listeners} listeners, a letter ${letter} ms, a chat ${opening} ms`,
  );
  await page.evaluate(useByItself);
  await page.context().browser().close();
  return held;
}
