// `npm test`: everything that CI runs. The last line tells how many tests passed and failed.
import { execFile, spawn } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { installPackages } from './packages.mjs';

installPackages();
const folder = await mkdtemp(join(tmpdir(), 'household-tests-'));
const totals = { passed: 0, failed: 0 };
const failures = [];
/** Tests that failed first and passed then, as CI lets them. */
const secondTries = [];

// They need neither a browser nor a server, and so run beside what does.
const checks = runQuietly('node', ['scripts/check.mjs']);
await step('Host and tools, in Node.js', () => runTests('node'));
await step('Client modules, in Chromium', () => runTests('browser'));
await step('Types, lint and unused exports', async () => {
  const { isFine, output } = await checks;
  process.stdout.write(output);
  return isFine;
});
await step('The built application', () => runTests('app'));

await rm(folder, { recursive: true, force: true });
if (secondTries.length > 0) console.log(`\nNeeded a second try:\n${secondTries.join('\n')}`);
// Once more, since the end of a long output is what people get to see.
if (failures.length > 0) console.log(`\nFailed:\n${failures.join('\n')}`);
console.log(`\n${totals.passed} passed, ${totals.failed} failed`);
process.exitCode = totals.failed > 0 ? 1 : 0;

/** A step that fails without naming a failed test counts as one. */
async function step(title, work) {
  console.log(`\n== ${title}`);
  const failedBefore = totals.failed;
  const isFine = await work();
  if (isFine || totals.failed > failedBefore) return;
  totals.failed += 1;
  failures.push(`  ${title}`);
}

async function runTests(project) {
  const file = join(folder, `${project}.json`);
  const isFine = await run('npx', [
    ...['--no-install', 'vitest', 'run', '--passWithNoTests', `--project=${project}`],
    ...['--reporter=default', '--reporter=json', `--outputFile.json=${file}`],
  ]);
  const report = JSON.parse(await readFile(file, 'utf8').catch(() => '{}'));
  totals.passed += report.numPassedTests ?? 0;
  totals.failed += report.numFailedTests ?? 0;
  for (const { name, assertionResults } of report.testResults ?? []) {
    for (const { status, fullName, failureMessages } of assertionResults) {
      const reasons = failureMessages.map((message) => `\n    ${shorten(message)}`);
      if (reasons.length === 0) continue;
      const list = status === 'passed' ? secondTries : failures;
      list.push(`  ${relative('.', name)}: ${fullName.trim()}${reasons.join('')}`);
    }
  }
  return isFine;
}

/** What went wrong, and where in the test. */
function shorten(message) {
  const [reason] = message.split('\n');
  const [place = ''] = /[\w.-]+\.test\.tsx?:\d+/.exec(message) ?? [];
  return `${reason} ${place}`;
}

function run(program, args) {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ['ignore', 'inherit', 'inherit'] });
    child.on('error', () => resolve(false));
    child.on('close', (code) => resolve(code === 0));
  });
}

function runQuietly(program, args) {
  return new Promise((resolve) => {
    execFile(program, args, { maxBuffer: Number.POSITIVE_INFINITY }, (error, stdout, stderr) =>
      resolve({ isFine: error === null, output: stdout + stderr }),
    );
  });
}
