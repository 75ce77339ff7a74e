// The fast part of `npm test`: types for each process, lint and format, unused exports.
import { spawn } from 'node:child_process';

const CHECKS = [
  ['types: client', 'tsc', '-p', 'tsconfig.client.json'],
  ['types: worker', 'tsc', '-p', 'tsconfig.worker.json'],
  ['types: host and tools', 'tsc', '-p', 'tsconfig.node.json'],
  ['types: whole-app tests', 'tsc', '-p', 'tsconfig.e2e.json'],
  ['layers', 'node', 'scripts/layers.mjs'],
  ['lint and format', 'biome', 'check', '--error-on-warnings', '.'],
  ['unused exports', 'knip', '--no-progress'],
];

const results = await Promise.all(
  CHECKS.map(async ([name, program, ...args]) => ({ name, ...(await run(program, args)) })),
);
for (const { name, code, output } of results) {
  console.log(`${code === 0 ? 'ok    ' : 'FAILED'} ${name}`);
  if (code !== 0) console.log(output);
}
process.exitCode = results.some((result) => result.code !== 0) ? 1 : 0;

function run(program, args) {
  return new Promise((resolve) => {
    const child = spawn('npx', ['--no-install', program, ...args], {
      shell: process.platform === 'win32',
    });
    let output = '';
    child.stdout.on('data', (chunk) => {
      output += chunk;
    });
    child.stderr.on('data', (chunk) => {
      output += chunk;
    });
    child.on('close', (code) => resolve({ code, output }));
  });
}
