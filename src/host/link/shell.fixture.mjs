// In place of PowerShell. As the process that injects input it keeps each order in the file LINK_ORDERS
// names, after a line with its own number, by which a test can stop and end it. Asked for the SSH service,
// it says what stands in the file that LINK_SSH names, and a start changes that.
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { setTimeout } from 'node:timers/promises';

const { ORVANTA_SCRIPT = '', LINK_ORDERS = '', LINK_START_MS = 0, LINK_SSH = '' } = process.env;

if (ORVANTA_SCRIPT.includes('sshd')) {
  if (ORVANTA_SCRIPT.includes('Start-Service')) writeFileSync(LINK_SSH, 'STATE=Running\r\n');
  process.stdout.write(readFileSync(LINK_SSH));
} else {
  await setTimeout(Number(LINK_START_MS));
  appendFileSync(LINK_ORDERS, `process ${process.pid}\n`);
  process.stdout.write('ready\n');
  for await (const line of createInterface(process.stdin)) {
    appendFileSync(LINK_ORDERS, `${line}\n`);
    process.stdout.write('\n');
  }
}
