import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/**
 * The page can read the password and the keys, so nothing runs in it that didn't come with it. What
 * others have said reaches it as data only. The development server needs scripts of its own.
 */
const CONTENT_SECURITY_POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "worker-src 'self' blob:",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  "img-src 'self' data: blob:",
  "media-src 'self' data: blob:",
  // A relay for the passport may run on this computer, without a certificate.
  "connect-src 'self' data: blob: https: wss: ws: http://127.0.0.1:* http://localhost:*",
  "manifest-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

const contentSecurityPolicy: Plugin = {
  name: 'content-security-policy',
  apply: 'build',
  transformIndexHtml: () => [
    {
      tag: 'meta',
      attrs: { 'http-equiv': 'Content-Security-Policy', content: CONTENT_SECURITY_POLICY },
      injectTo: 'head-prepend',
    },
  ],
};

/**
 * Where the build names what a browser needs for pushes, the page can be installed. Its worker then
 * differs with every version of the page: that is how an open page hears of a new one.
 */
function installablePage(): Plugin {
  let isInstallable = false;
  return {
    name: 'installable-page',
    apply: 'build',
    configResolved({ env }) {
      isInstallable = Boolean(env.VITE_PUSH_GATEWAY && env.VITE_WEB_PUSH_KEY);
    },
    transformIndexHtml: () =>
      isInstallable ? [{ tag: 'link', attrs: { rel: 'manifest', href: './manifest.json' } }] : [],
    writeBundle({ dir = '' }, bundle) {
      const page = Object.values(bundle).find((file) => file.type === 'chunk' && file.isEntry);
      if (page) appendFileSync(join(dir, 'service-worker.js'), `// ${page.fileName}\n`);
    },
  };
}

export default defineConfig({
  base: './',
  plugins: [react(), contentSecurityPolicy, installablePage()],
  worker: { format: 'es' },
  server: { host: '127.0.0.1', port: 5173, strictPort: true },
  build: {
    outDir: 'dist',
    emptyOutDir: true,
    target: 'chrome120',
    sourcemap: true,
    // The application reads it from this machine's disk.
    chunkSizeWarningLimit: 4_000,
  },
});
