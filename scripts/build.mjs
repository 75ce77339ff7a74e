// `npm run build`: the client into dist/, the host into dist-host/ beside it.
import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { build } from 'vite';

const ROOT = fileURLToPath(new URL('..', import.meta.url));

/**
 * Builds the application into `folder`.
 *
 * - `runtime`: 'electron', or 'desktop' for the stand-in that needs only an installed Chromium.
 *
 * - `keepOld`: leaves the client's files of earlier builds there.
 *
 * @param {{ folder?: string, runtime?: 'electron' | 'desktop', keepOld?: boolean }} [options]
 */
export async function buildApp({ folder = ROOT, runtime = 'electron', keepOld = false } = {}) {
  const hostFolder = join(folder, 'dist-host');
  const bundle = (name, entry, format, electron) =>
    buildBundle({ hostFolder, name, entry, format, electron });
  const stand = (file) => (runtime === 'desktop' ? join(ROOT, 'desktop', file) : null);
  await Promise.all([
    buildClient(join(folder, 'dist'), keepOld),
    bundle('main.cjs', 'src/host/main.ts', 'cjs', stand('electron.ts')),
    bundle('preload.cjs', 'src/host/preload.ts', 'cjs', stand('page/preload.ts')),
    cp(join(ROOT, 'src/host/icons'), hostFolder, { recursive: true }),
    ...(runtime === 'desktop' ? [bundle('world.js', 'desktop/page/world.ts', 'iife', null)] : []),
  ]);
}

export function buildClient(outDir, keepOld = false) {
  return build({ root: ROOT, logLevel: 'warn', build: { outDir, emptyOutDir: !keepOld } });
}

function buildBundle({ hostFolder, name, entry, format, electron }) {
  return build({
    root: ROOT,
    configFile: false,
    logLevel: 'warn',
    resolve: { alias: electron ? { electron } : {} },
    ssr: { noExternal: true, external: electron ? [] : ['electron'] },
    build: {
      ssr: join(ROOT, entry),
      outDir: hostFolder,
      emptyOutDir: false,
      copyPublicDir: false,
      target: 'node20',
      minify: false,
      rolldownOptions: { output: { format, entryFileNames: name, chunkFileNames: '[name].cjs' } },
    },
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const { values } = parseArgs({
    options: { folder: { type: 'string' }, desktop: { type: 'boolean', default: false } },
  });
  await buildApp({ folder: values.folder, runtime: values.desktop ? 'desktop' : 'electron' });
}
