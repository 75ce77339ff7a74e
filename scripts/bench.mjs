// `npm run bench [-- NAME…]`: the figures that matter, each beside the least that its job can cost
// on this machine at this moment. With --json, one record a line and nothing else on the output.
import { spawn } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';

const { values: options, positionals: names } = parseArgs({
  allowPositionals: true,
  options: { json: { type: 'boolean', default: false } },
});

const folder = await mkdtemp(join(tmpdir(), 'household-bench-'));
const file = join(folder, 'figures.json');
const isFine = await measure(file, names);
const figures = await readFigures(file);
await rm(folder, { recursive: true, force: true });

if (options.json) {
  for (const figure of figures) console.log(JSON.stringify(figure));
} else {
  console.table(
    Object.fromEntries(
      figures.map(({ name, value, unit, baseline, ratio }) => [
        name,
        {
          value: round(value),
          unit,
          baseline: round(baseline),
          ratio: ratio === null ? '–' : round(ratio),
        },
      ]),
    ),
  );
}
const missing = names.filter((name) => !figures.some((figure) => figure.name === name));
if (missing.length > 0) console.error(`No figure was measured for: ${missing.join(', ')}`);
process.exitCode = isFine && missing.length === 0 ? 0 : 1;

function measure(outputFile, only) {
  const args = ['--no-install', 'vitest', 'run', '--root=.', '--config=bench/vitest.config.ts'];
  args.push('--reporter=default', '--reporter=json', `--outputFile.json=${outputFile}`);
  if (only.length > 0) {
    const escaped = only.map((name) => name.replace(/[^\w ]/g, '\\$&'));
    args.push(`--testNamePattern=^(${escaped.join('|')})$`);
  }
  return new Promise((resolve) => {
    // People get React without what it does for developers.
    const env = { ...process.env, NODE_ENV: 'production', BENCH_PROFILE: join(folder, 'profile') };
    // The progress goes to the error stream: the output belongs to the figures.
    const child = spawn('npx', args, { env, stdio: ['ignore', process.stderr, process.stderr] });
    child.on('error', () => resolve(false));
    child.on('close', (code) => resolve(code === 0));
  });
}

async function readFigures(path) {
  const report = JSON.parse(await readFile(path, 'utf8').catch(() => '{}'));
  return (report.testResults ?? [])
    .flatMap((result) => result.assertionResults)
    .flatMap((test) => test.meta?.figure ?? []);
}

function round(value) {
  return Number(value.toPrecision(3));
}
