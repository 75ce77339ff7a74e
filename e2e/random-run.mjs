// Four devices of a household do what people do, on lines that break, and agree in the end:
// `node e2e/random-run.mjs --runs 20`. Each run prints its seed; `--seed` plays one again.
import { randomInt } from 'node:crypto';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import react from '@vitejs/plugin-react';
import { chromium } from 'playwright-core';
import { build } from 'vite';
import { findChromium, QUIET_BROWSER_FLAGS } from '../scripts/chromium.mjs';
import { startHousehold } from '../server/household.mjs';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
/**
 * Nothing listens here: openDevice answers requests to it from the folder of the built client.
 */
const ORIGIN = 'https://localhost';
const START_LIMIT_MS = 90_000;
const END_LIMIT_MS = 90_000;

/** How often each thing happens, compared with the others. */
const STEPS = {
  write: 30,
  edit: 10,
  delete: 4,
  react: 16,
  read: 10,
  file: 3,
  cut: 5,
  freeze: 3,
  reload: 2,
  kill: 2,
};

/** Who has which devices: those with a host keep their chats, a browser has only the archive. */
const FAMILIES = [
  { mama: ['desktop', 'browser'], papa: ['desktop', 'browser'] },
  { mama: ['desktop', 'browser'], papa: ['desktop'], olya: ['browser'] },
];

/** The page with the client, for any number of runs. */
export async function buildClient() {
  // Each build gets a new folder, which stays on the disk until the caller runs remove.
  const folder = await mkdtemp(join(tmpdir(), 'random-run-'));
  await build({
    root: ROOT,
    configFile: false,
    logLevel: 'warn',
    plugins: [react()],
    worker: { format: 'es' },
    build: {
      outDir: folder,
      emptyOutDir: false,
      minify: false,
      sourcemap: false,
      chunkSizeWarningLimit: 9000,
      rolldownOptions: {
        input: join(ROOT, 'src/app/testing/random-client.ts'),
        preserveEntrySignatures: 'strict',
        output: { entryFileNames: 'client.js' },
      },
    },
  });
  // Puts the module's exports on globalThis, where page.evaluate can call them by name. This needs
  // the entry's exports kept, hence the strict signatures above.
  const script = "import * as client from './client.js'; globalThis.client = client;";
  await writeFile(
    join(folder, 'index.html'),
    `<!doctype html><title>client</title><script type="module">${script}</script>`,
  );
  return { folder, remove: () => rm(folder, { recursive: true, force: true }) };
}

/**
 * Plays one run. Gives what differs in the end, in words; nothing when all agree. `log` is told what
 * the people do, `keep` what each device has logged.
 *
 * @param {object} run
 * @param {string} run.folder where the client was built
 * @param {number} run.seed
 * @param {number} run.steps
 * @param {(line: string) => void} [run.log]
 * @param {(device: string, lines: string[]) => void} [run.keep]
 */
export async function playRun({ folder, seed, steps, log = () => {}, keep = () => {} }) {
  // The order of draws belongs to the seed: one more or one fewer shifts all that follow, and an
  // old seed then plays another run. Only the choices repeat, not the timing of the network.
  const chance = createChance(seed);
  const family = FAMILIES[Math.floor(chance() * FAMILIES.length)];
  const server = await startHousehold();
  // Declared outside the try, so that the logs of devices already opened are handed over even when
  // a later step fails.
  const devices = [];
  const browser = await chromium.launch({
    executablePath: findChromium() ?? undefined,
    args: [...QUIET_BROWSER_FLAGS, ...server.chromiumFlags],
  });
  try {
    const people = Object.keys(family);
    const jidOf = (user) => `${user}@${server.domain}`;
    // A loop of its own, so that the accounts exist before anybody's contacts name them.
    for (const user of people) await server.addAccount(user, 'secret');
    for (const user of people) {
      const others = people.filter((other) => other !== user);
      await server.addContacts(
        user,
        others.map((other) => ({ jid: jidOf(other), name: other, subscription: 'both' })),
      );
    }
    for (const [user, kinds] of Object.entries(family)) {
      for (const kind of kinds) {
        devices.push(await openDevice({ browser, server, folder, user, kind, log }));
      }
    }
    await Promise.all(devices.map((device) => device.start()));
    const jids = people.map(jidOf);
    // Whoever is there first is trusted; a later device is compared by its user.
    const approveAll = async (room) => {
      // A device that fails counts as not ready instead of ending the run, and until asks again.
      const ready = await Promise.all(
        devices.map(({ call }) => call('approve', jids, room).catch(() => false)),
      );
      return ready.every(Boolean);
    };
    await approveAll();
    // The first device belongs to the first person, so the jids after the first are those to
    // invite.
    const room = await devices[0].call('makeRoom', 'Семья');
    for (const jid of jids.slice(1)) await devices[0].call('invite', room, jid);

    // Half of the runs begin while the group is still being made.
    const isEarly = chance() < 0.5;
    // Runs beside the steps when the run is early, and is awaited after them; otherwise the steps
    // wait for it here.
    const approving = until(() => approveAll(room), START_LIMIT_MS);
    if (!isEarly) await approving;

    // Each name is repeated by its weight, so a plain even pick follows the weights. They add up
    // to 85, which gives write 30 of 85 picks, about 35 %.
    const names = Object.entries(STEPS).flatMap(([name, weight]) => Array(weight).fill(name));
    for (let step = 1; step <= steps; step++) {
      const device = devices[Math.floor(chance() * devices.length)];
      const kind = names[Math.floor(chance() * names.length)];
      const others = jids.filter((jid) => jid !== jidOf(device.user));
      const chat = chance() < 0.4 ? room : others[Math.floor(chance() * others.length)];
      // Drawn also for a step that the device will skip. Whether it is busy depends on timing, and
      // must not change the choices that come later.
      const [target, pauseMs] = [chance(), chance() * 400];
      await device.step(kind, { chat, text: `${device.name} ${step}`, target, log });
      await sleep(pauseMs);
    }
    await approving;
    // The await matters: without it the finally block would close the browser while the devices
    // are still being compared.
    return await compare({ devices, room, jids, log });
  } finally {
    for (const { name, lines } of devices) keep(name, lines);
    await browser.close();
    await server.stop();
  }
}

/** A device of its own for one user, which does nothing until it is told to. */
export async function openDevice({ browser, server, folder, user, kind, log }) {
  const name = `${user}-${kind}`;
  // A link for each device, so cutting one leaves the others connected, even those of the same
  // user.
  const link = await server.openLink({ latencyMs: 20 });
  const context = await browser.newContext();
  await context.grantPermissions(['local-network-access']);
  await context.route(`${ORIGIN}/**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(folder, pathname) }).catch(() => {});
  });
  // Lives in this process and not in the page, so a desktop finds its keys and chats again after a
  // kill. It is exposed on the context, which also covers the pages opened later.
  const host = kind === 'desktop' ? createHost() : null;
  if (host) await context.exposeFunction('askHost', (member, ...args) => host[member](...args));
  const account = {
    ...{ user, password: 'secret', domain: server.domain, wsUrl: link.wsUrl },
    jid: `${user}@${server.domain}`,
  };
  let page;
  let isBusy = false;
  let leaving;
  let lastChat;
  let seenAt = 0;
  const lines = [];

  async function open() {
    page = await context.newPage();
    page.on('console', (message) => lines.push(message.text()));
    page.on('pageerror', (error) => lines.push(`PAGE ERROR ${error.stack}`));
    await load();
  }

  async function load() {
    // Module scripts run before the load event, so client is there when goto returns.
    await page.goto(`${ORIGIN}/index.html`);
    // A function can't be passed into the page, so only the yes or no goes in, and the page takes
    // its own askHost.
    await page.evaluate(
      (hasHost) => globalThis.client.start(hasHost ? globalThis.askHost : undefined),
      host !== null,
    );
  }

  // Reads page at the moment of the call, and so reaches the new page after a kill.
  const call = (member, ...args) =>
    page.evaluate(([name, values]) => globalThis.client[name](...values), [member, args]);
  /** A broken line may end a login; then the user presses the button again. */
  const logIn = () =>
    until(
      () =>
        call('logIn', account).then(
          () => true,
          (error) => log(`${name} login: ${String(error).split('\n')[0]}`),
        ),
      START_LIMIT_MS,
    );

  // Never rejects by the work's failure, as nobody awaits it. While it runs the device skips its
  // steps, and compare waits for the flag to fall, which it does after an error too.
  async function inBackground(work) {
    isBusy = true;
    try {
      await work();
    } catch (error) {
      log(`${name}: ${error}`);
    }
    isBusy = false;
  }

  const device = {
    name,
    user,
    lines,
    call,
    isBusy: () => isBusy,
    restore: () => link.restore(),
    async start() {
      await open();
      await logIn();
    },
    async step(step, { chat, text, target }) {
      // Nobody opens the next chat before they have seen this one.
      if (isBusy || (chat !== lastChat && Date.now() < seenAt)) return;
      if (step === 'cut') {
        log(`${name} cut`);
        link.cut();
        setTimeout(() => link.restore(), target * 4000);
      } else if (step === 'freeze') {
        log(`${name} freeze`);
        // One number picks both the side and the length: 0.1 freezes with no side named for 0.6 s,
        // 0.4 takes client for 2.4 s, and 0.9 takes server for 5.4 s.
        link.freeze([undefined, 'client', 'server'][Math.floor(target * 3)]);
        setTimeout(() => link.restore(), target * 6000);
      } else if (step === 'reload' || step === 'kill') {
        log(`${name} ${step}`);
        void inBackground(async () => {
          if (step === 'reload') {
            await load();
          } else {
            // Listens before the crash is caused. The goto to the crash page isn't awaited, since
            // its own outcome is of no use. The new page opens in the same context, so what the
            // browser has stored is still there.
            const crashed = page.waitForEvent('crash').catch(() => {});
            page.goto('chrome://crash').catch(() => {});
            await crashed;
            await page.close();
            await sleep(target * 3000);
            await open();
          }
          await logIn();
        });
      } else {
        // An error becomes the value that is logged, so one failed action doesn't end the run.
        const id = await call('act', step, chat, text, target).catch((error) => error);
        log(`${name} ${step} ${chat.split('@')[0]} ${id || text}`);
        if (chat !== lastChat) seenAt = Date.now() + 1500;
        lastChat = chat;
        // Another action puts the leaving off, so a chat is left two seconds after the last thing
        // done there.
        clearTimeout(leaving);
        leaving = setTimeout(() => call('act', 'leave', chat, '', 0).catch(() => {}), 2000);
      }
    },
  };
  return device;
}

/** What a desktop's host keeps, also while its page is gone. */
function createHost() {
  const keys = new Map();
  const chats = new Map();
  return {
    omemoLoad: (account) => ({ ok: true, snapshot: keys.get(account) ?? null }),
    omemoSave(account, snapshot) {
      keys.set(account, snapshot);
      return { ok: true, path: '', bytes: 1 };
    },
    omemoSetAside: () => ({ ok: false, error: 'not here' }),
    historyGetAll: () => ({ ok: true, chats: Object.fromEntries(chats) }),
    historyPut(_account, chat, messages) {
      chats.set(chat, messages);
      return { ok: true };
    },
    historyDelete(_account, chat) {
      chats.delete(chat);
      return { ok: true };
    },
  };
}

/** Lets everything arrive, and compares what all of them see. */
async function compare({ devices, room, jids, log }) {
  // Lines may still be cut or frozen by the last steps, and a device busy with its login needs its
  // line to finish.
  for (const device of devices) device.restore();
  await until(() => devices.every((device) => !device.isBusy()), START_LIMIT_MS);
  for (const { call } of devices) await call('act', 'leave', room, '', 0);
  const isSettled = async () => {
    const settled = await Promise.all(devices.map(({ call }) => call('isSettled')));
    return settled.every(Boolean);
  };
  // Returned as it stands if the devices never settle, so a timeout can't look like agreement.
  // Later it holds the latest comparison, which is also what remains when the time runs out.
  let differences = ['something is still on its way'];
  await until(async () => {
    if (!(await isSettled())) return false;
    differences = await findDifferences({ devices, room, jids });
    if (differences.length > 0) log(`${differences.length} differences: ${differences[0]}`);
    if (differences.length > 0) await sleep(3000);
    return differences.length === 0;
  }, END_LIMIT_MS).catch(() => {});
  return differences;
}

/**
 * Reads each device's chats, then compares the devices in pairs. Unread counts are compared only
 * between devices of one user, as two people may well have read different things.
 */
async function findDifferences({ devices, room, jids }) {
  const differences = [];
  const chatsOf = (me) => [room, ...jids.filter((jid) => jid !== me)];
  const views = await Promise.all(
    devices.map(async ({ name, call }) => {
      const me = await call('account');
      const chats = {};
      for (const chat of chatsOf(me)) {
        // Taken before the past is loaded and looked at, so that neither can touch the count.
        const unread = await call('unread', chat);
        await call('loadPast', chat);
        chats[chat] = { unread, messages: await call('look', chat, true) };
      }
      return { name, me, chats };
    }),
  );
  const note = (text) => differences.push(text);
  for (const [at, one] of views.entries()) {
    // Starts after the current one, so a pair is compared once and no device with itself.
    for (const other of views.slice(at + 1)) {
      const isSame = one.me === other.me;
      for (const chat of chatsOf(one.me)) {
        // Two people share the room and the chat with each other. For mama and papa, her chat with
        // olya has no counterpart and is skipped.
        if (chat !== room && !isSame && chat !== other.me) continue;
        // A private chat is named after the other person: what mama keeps under papa, papa keeps
        // under mama. Two devices of one user use the same name.
        const [a, b] = [one.chats[chat], other.chats[chat === other.me ? one.me : chat]];
        const place = `${one.name} / ${other.name} in ${chat.split('@')[0]}`;
        if (isSame && a.unread !== b.unread) note(`${place}: unread ${a.unread} / ${b.unread}`);
        // Takes the ids of both sides, so a message that only one of them has is found too.
        for (const id of new Set([...Object.keys(a.messages), ...Object.keys(b.messages)])) {
          const [x, y] = [a.messages[id], b.messages[id]];
          // Compared by !==, so look has to give strings or other plain values; two equal arrays
          // would count as different. A message missing on one side is noted once, by its body,
          // with undefined in its place.
          const parts = ['body', 'reactions', 'file'].filter((part) => x?.[part] !== y?.[part]);
          for (const part of x && y ? parts : ['body']) {
            note(`${place}: ${id} ${part} "${x?.[part]}" / "${y?.[part]}"`);
          }
        }
      }
    }
  }
  return differences;
}

/**
 * Tries at least once and checks the time only after a failed try, so a slow try can run past the
 * limit. An error thrown by isTrue ends the waiting at once.
 */
async function until(isTrue, limitMs) {
  const deadline = Date.now() + limitMs;
  while (!(await isTrue())) {
    if (Date.now() > deadline) throw new Error('waited too long');
    await sleep(300);
  }
}

/** The same numbers for the same seed (mulberry32). */
function createChance(seed) {
  let state = seed;
  return () => {
    // Kept to 32 bits, as the mixing below works on whole 32-bit numbers.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // Made unsigned and divided by 2 ** 32, the result is at least 0 and below 1, so multiplying
    // by a length and rounding down gives a valid index.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

// Only when started directly; importing the module plays nothing.
if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const { values } = parseArgs({
    options: {
      runs: { type: 'string', default: '1' },
      seed: { type: 'string' },
      steps: { type: 'string', default: '150' },
      logs: { type: 'string' },
    },
  });
  const client = await buildClient();
  let failed = 0;
  for (let run = 1; run <= Number(values.runs); run++) {
    // A given seed counts up with the runs: seed 7 with three runs plays 7, 8 and 9. Without one,
    // each run draws its own.
    const seed = values.seed ? Number(values.seed) + run - 1 : randomInt(2 ** 31);
    const startedAt = Date.now();
    const lines = [];
    // Cuts the time down to minutes, seconds and milliseconds, such as 34:56.789.
    const log = (line) => lines.push(`${new Date().toISOString().slice(14, 23)} ${line}`);
    const kept = new Map([['steps', lines]]);
    // A run that throws gives its stack as the only difference, so it counts as failed and the
    // next run still starts.
    const differences = await playRun({
      ...{ folder: client.folder, seed, steps: Number(values.steps), log },
      keep: (name, pageLines) => kept.set(name, pageLines),
    }).catch((error) => [String(error.stack)]);
    const seconds = Math.round((Date.now() - startedAt) / 1000);
    console.log(`run ${run}, seed ${seed}: ${differences.length} differences, ${seconds} s`);
    for (const difference of differences.slice(0, 20)) console.log(`  ${difference}`);
    if (differences.length > 0) failed += 1;
    if (!values.logs) continue;
    for (const [name, text] of kept) {
      // The folder must exist, since writeFile doesn't make it. Logs are written for runs that
      // agree as well.
      await writeFile(join(values.logs, `${seed}-${name}.log`), text.join('\n'));
    }
  }
  await client.remove();
  // Exits outright, so timers left over from the last run can't hold the process; the code is 1 if
  // any run failed.
  process.exit(failed > 0 ? 1 : 0);
}
