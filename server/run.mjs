// `npm run server`: the local server until Ctrl+C. `npm start` runs it with --until-left.
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { joinHousehold, missingPackages, NEWCOMERS, serveHousehold } from './shared.mjs';

const { values } = parseArgs({
  options: { folder: { type: 'string' }, 'until-left': { type: 'boolean', default: false } },
});

const missing = missingPackages();
if (missing.length > 0) {
  console.error(`The local server needs: sudo apt-get install ${missing.join(' ')}`);
  process.exit(1);
}

const options = { folder: values.folder, untilLeft: values['until-left'] };
const served = await serveHousehold(options);
// Two copies of the application may start at once; one server serves both.
if (!served && options.untilLeft) process.exit(0);
const server = served?.server ?? (await joinHousehold(options));
console.log(`${served ? 'The server runs' : 'It runs already'}: ${server.wsUrl}`);
for (const { user, password } of NEWCOMERS) {
  console.log(`  ${user}@${server.domain}  password: ${password}`);
}

const stayUp = setInterval(() => {}, 60_000);
const told = new Promise((resolve) => {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, resolve);
});
await Promise.race([told, served?.ended ?? told]);
// Ending this process ends whatever has not stopped by then.
await Promise.race([served?.stop(), sleep(10_000)]);
clearInterval(stayUp);
process.exit(0);
