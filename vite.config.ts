import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/**
 * The page can read the password and the keys, so nothing runs in it that didn't come with it. What
 * others have said reaches it as data only. The development server needs scripts of its own.
 */
const contentSecurityPolicyFor = (mapTilesUrl: string) =>
  [
    "default-src 'none'",
    "script-src 'self'",
    "worker-src 'self' blob:",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' data:",
    `img-src 'self' data: blob: ${mapTilesUrl && new URL(mapTilesUrl).origin}`.trim(),
    // A film that a cabin watches may play straight from its server.
    "media-src 'self' data: blob: https:",
    // A relay for the passport may run on this computer, without a certificate.
    "connect-src 'self' data: blob: https: wss: ws: http://127.0.0.1:* http://localhost:*",
    "manifest-src 'self'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ');

const contentSecurityPolicy = (): Plugin => {
  let mapTilesUrl = '';
  return {
    name: 'content-security-policy',
    apply: 'build',
    // As the page will know it, also from a file `.env`.
    configResolved({ env }) {
      mapTilesUrl = env.VITE_MAP_TILES_URL ?? '';
    },
    transformIndexHtml: () => [
      {
        tag: 'meta',
        attrs: {
          'http-equiv': 'Content-Security-Policy',
          content: contentSecurityPolicyFor(mapTilesUrl),
        },
        injectTo: 'head-prepend',
      },
    ],
  };
};

/**
 * An installed page's worker differs with every version of the page: that is how a page that stays open
 * hears of a new one.
 */
const workerOfVersion: Plugin = {
  name: 'worker-of-version',
  apply: 'build',
  writeBundle({ dir = '' }, bundle) {
    const page = Object.values(bundle).find((file) => file.type === 'chunk' && file.isEntry);
    if (page) appendFileSync(join(dir, 'service-worker.js'), `// ${page.fileName}\n`);
  },
};

export default defineConfig({
  base: './',
  plugins: [react(), contentSecurityPolicy(), workerOfVersion],
  worker: { format: 'es' },
  server: { host: '127.0.0.1', port: 5173, strictPort: true },
  build: {
    outDir: 'dist',
    emptyOutDir: true,
    target: 'chrome120',
    // Safari knows some properties only by names of its own.
    cssTarget: ['chrome120', 'safari16.4'],
    sourcemap: true,
    // The application reads it from this machine's disk.
    chunkSizeWarningLimit: 4_000,
  },
});
