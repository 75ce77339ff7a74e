import { afterAll, beforeAll, expect, it } from 'vitest';
import { buildClient, playRun } from './random-run.mjs';

let client: Awaited<ReturnType<typeof buildClient>>;
beforeAll(async () => {
  client = await buildClient();
});
afterAll(() => client.remove());

it('ends with the same on all devices, whatever people and lines do', async () => {
  const steps: string[] = [];
  const log = (line: string) => void steps.push(line);
  const run = { folder: client.folder, seed: 11, steps: 60, log };
  expect(await playRun(run), steps.join('\n')).toEqual([]);
}, 300_000);
