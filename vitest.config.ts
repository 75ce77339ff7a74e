import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findChromium, QUIET_BROWSER_FLAGS } from './scripts/chromium.mjs';
import { HOUSEHOLD_FLAGS, household } from './server/browser-tests.mjs';

const NODE_TESTS = ['src/{common,host,worker}', 'server', 'desktop', 'scripts'].map(
  (folder) => `${folder}/**/*.test.ts`,
);

export default defineConfig({
  test: {
    silent: 'passed-only',
    projects: [
      {
        test: { name: 'node', environment: 'node', include: NODE_TESTS },
      },
      {
        test: {
          name: 'app',
          environment: 'node',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        plugins: [react()],
        worker: { format: 'es' },
        // Prepared before the first test: one found later would reload the page under it.
        optimizeDeps: {
          include: [
            ...['react', 'react-dom', 'react-dom/client', 'react/jsx-dev-runtime'],
            ...['zustand', 'zustand/react/shallow'],
            ...['@xmpp/client', '@xmpp/jid', '@xmpp/xml', '@xmpp/client-core', '@xmpp/websocket'],
            ...['@xmpp/middleware', '@xmpp/stream-features', '@xmpp/stream-management'],
            ...['@xmpp/resource-binding', '@xmpp/iq/caller.js', '@xmpp/iq/callee.js'],
          ],
        },
        test: {
          name: 'browser',
          include: ['src/**/*.test.{ts,tsx}'],
          exclude: NODE_TESTS,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            commands: { household },
            provider: playwright({
              launchOptions: {
                executablePath: findChromium() ?? undefined,
                args: [...QUIET_BROWSER_FLAGS, ...HOUSEHOLD_FLAGS],
              },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
