// Loaded into the host before its own program: notes the longest time for which it did nothing else.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';

const delay = monitorEventLoopDelay({ resolution: 5 });
delay.enable();
process.on('exit', () => {
  const { ORVANTA_HOME: home } = process.env;
  if (home) writeFileSync(join(home, 'longest-block'), String(delay.max / 1e6));
});
