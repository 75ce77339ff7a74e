import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { DevTools } from './devtools';
import { HOST_BINDING } from './page/messages';

const PRELOAD_WORLD = 'preload';

/** Puts the preload script in place while the page still waits for its first document. */
export async function preparePage(tools: DevTools, preload: string | undefined): Promise<void> {
  const scripts = preload ? pageScripts(preload) : [];
  await Promise.all([
    tools.send('Page.enable'),
    tools.send('Runtime.enable'),
    tools.send('Inspector.enable'),
    tools.send('Log.enable'),
    tools.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    tools.send('Runtime.addBinding', { name: HOST_BINDING, executionContextName: PRELOAD_WORLD }),
    ...scripts.map((script) => tools.send('Page.addScriptToEvaluateOnNewDocument', script)),
    tools.send('Runtime.runIfWaitingForDebugger'),
  ]);
}

function pageScripts(preload: string) {
  const channel = randomUUID();
  const inMainFrame = (script: string) => {
    const source = readFileSync(script, 'utf8');
    return `if (window === top) ((WORLD_CHANNEL) => {${source}
})('${channel}');`;
  };
  // The page's half of the border comes first: it must listen when the preload script speaks.
  const world = join(dirname(preload), 'world.js');
  return [
    { source: inMainFrame(world) },
    { source: inMainFrame(preload), worldName: PRELOAD_WORLD },
  ];
}
