// One call between two applications. Each in turn loses the relay, the line to the server and both,
// and sleeps: `node e2e/lost-lines.mjs --rounds 10`. Tells when sound and picture are back.
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { runnerImport } from 'vite';

const load = async (file) => (await runnerImport(new URL(file, import.meta.url).pathname)).module;
const removeBuild = (await load('build.ts')).setup();
const { endAll, launch, logInAsNew, loudness, openChat, shownFrames, startServer } =
  await load('app.ts');

const USERS = ['mama', 'papa'];
/**
 * Without a proxy Chromium then sends no WebRTC media over UDP, so the two programs on one machine
 * can't simply talk past the relay, and replacing it really interrupts the call.
 */
const RELAY_ONLY = '--webrtc-ip-handling-policy=disable_non_proxied_udp';
const AWAY_MS = 14_000;
const BACK_LIMIT_MS = 60_000;
/** What was on its way is still heard. */
const ECHO_MS = 1_000;

const LOSSES = {
  // The relay is shared, so this takes no side: both programs lose it, whoever's turn it is.
  // `server` is assigned further down, which works because these functions run only after that.
  relay: () => server.replaceRelay(),
  async line({ link }) {
    link.freeze();
    await sleep(AWAY_MS);
    link.restore();
  },
  async both({ link }) {
    link.freeze();
    await server.replaceRelay();
    await sleep(AWAY_MS);
    link.restore();
  },
  sleep: ({ program }) => program.sleep(AWAY_MS),
};

const { values } = parseArgs({ options: { rounds: { type: 'string', default: '1' } } });
const server = await startServer(USERS, 'secret', { turn: true, isFrugal: true });
const jidOf = (user) => `${user}@${server.domain}`;
/**
 * Keeps the order of USERS, on which `call` relies when it takes the first page as mama's and the
 * second as papa's.
 */
const sides = await Promise.all(USERS.map(startSide));
try {
  await call();
  for (let round = 1; round <= Number(values.rounds); round++) {
    for (const [loss, lose] of Object.entries(LOSSES)) {
      for (const side of sides) {
        await lose(side);
        // Taken when the loss is over and before the echo pause, so the printed times include that
        // pause: sound that is there at the first look counts as about 1.0 s, not 0.
        const overAt = Date.now();
        await sleep(ECHO_MS);
        const back = await Promise.all(sides.map((one) => whenBack(one, overAt)));
        console.log(`round ${round}, ${side.user} ${loss}: ${back.join(', ')}`);
      }
    }
  }
} catch (error) {
  console.error(error);
  process.exitCode = 1;
}
// Reached after a failure too, and `process.exit()` without an argument keeps the exit code 1 set
// above.
await endAll();
removeBuild();
process.exit();

async function startSide(user) {
  const others = USERS.filter((other) => other !== user);
  const contacts = others.map((other) => ({ jid: jidOf(other), subscription: 'both' }));
  await server.addContacts(user, contacts);
  const link = await server.openLink();
  const program = launch({ flags: [...link.chromiumFlags, RELAY_ONLY], errors: 'ignore' });
  const page = await program.page();
  await logInAsNew(page, user, 'secret');
  while (!program.log().includes('MARKER|OMEMO_READY')) await sleep(100);
  return { user, link, program, page };
}

async function call() {
  const [mama, papa] = sides.map(({ page }) => page);
  await openChat(mama, 'papa');
  await mama.getByRole('button', { name: 'Позвонить' }).click();
  await papa.getByRole('button', { name: 'Ответить' }).click();
  for (const { page } of sides) await page.getByRole('button', { name: 'Включить камеру' }).click();
  for (const side of sides) await whenBack(side, Date.now());
}

async function whenBack({ user, page }, overAt) {
  // Looks about every 100 ms and gives the seconds since `overAt`. After 60 s it throws, which
  // ends all remaining rounds, not just this one.
  const after = async (isBack) => {
    while (!(await isBack())) {
      if (Date.now() - overAt > BACK_LIMIT_MS) throw new Error(`${user} has lost the call`);
      await sleep(100);
    }
    return ((Date.now() - overAt) / 1000).toFixed(1);
  };
  // Frames are counted from here, since a frozen picture keeps its old count: with 120 frames
  // before, 126 is the first count that passes as moving again.
  const framesBefore = await shownFrames(page);
  const [sound, picture] = await Promise.all([
    after(async () => (await loudness(page)) > 0.01),
    after(async () => (await shownFrames(page)) > framesBefore + 5),
  ]);
  return `${user} hears after ${sound} s and sees after ${picture} s`;
}
