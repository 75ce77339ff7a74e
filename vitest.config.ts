import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findChromium, QUIET_BROWSER_FLAGS } from './scripts/chromium.mjs';
import { HOUSEHOLD_FLAGS, household, householdPlugin } from './server/browser-tests.mjs';

const NODE_TESTS = ['src/{common,host,worker}', 'server', 'desktop', 'scripts'].map(
  (folder) => `${folder}/**/*.test.ts`,
);

/** Only a fault waits this long, and a busy machine is none. */
const PATIENCE = { testTimeout: 45_000, hookTimeout: 45_000, ...secondTry() };

/** A real browser or server may die under a test in a long run; a real fault fails twice. */
function secondTry() {
  return process.env.CI ? { retry: 1 } : {};
}

export const BROWSER = {
  executablePath: findChromium() ?? undefined,
  args: [...QUIET_BROWSER_FLAGS, ...HOUSEHOLD_FLAGS],
};

export default defineConfig({
  test: {
    silent: 'passed-only',
    // Vitest reads it here alone, for the browsers of all projects.
    browser: { connectTimeout: 180_000 },
    projects: [
      {
        test: { name: 'node', environment: 'node', include: NODE_TESTS, ...PATIENCE },
      },
      {
        test: {
          name: 'app',
          environment: 'node',
          include: ['e2e/**/*.test.ts'],
          globalSetup: './e2e/build.ts',
          testTimeout: 120_000,
          hookTimeout: 120_000,
          ...secondTry(),
        },
      },
      {
        plugins: [react(), householdPlugin],
        worker: { format: 'es' },
        // The packages that aren't modules yet. The list is fixed, because runs share what is
        // prepared: a package found on the way would change it under a run beside this one.
        optimizeDeps: {
          noDiscovery: true,
          include: [
            ...['react', 'react/jsx-dev-runtime', 'react/jsx-runtime'],
            ...['react-dom', 'react-dom/client', 'react-dom/server'],
            ...['zustand', 'zustand/react/shallow'],
            ...['@xmpp/client-core', '@xmpp/iq/callee.js', '@xmpp/iq/caller.js'],
            ...['@xmpp/middleware', '@xmpp/resource-binding', '@xmpp/stream-features'],
            ...['@xmpp/stream-management', '@xmpp/websocket', '@xmpp/xml'],
            'sdp-transform',
            '@privacyresearch/libsignal-protocol-typescript',
          ],
        },
        test: {
          name: 'browser',
          env: {
            VITE_UPDATE_HOST: 'updates.household.test',
            VITE_SITE_URL: 'https://www.household.test/',
            VITE_VPN_BOT: 'household_vpn_bot',
            VITE_SHOP_BOT: 'household_shop_bot',
            VITE_SUPPORT_CHAT_URL: 'https://t.me/household_help',
          },
          setupFiles: ['fresh-storage', 'patience', 'quiet'].map(
            (name) => `./src/platform/testing/${name}.ts`,
          ),
          include: ['src/**/*.test.{ts,tsx}'],
          exclude: NODE_TESTS,
          ...PATIENCE,
          expect: { poll: { timeout: 15_000 } },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            commands: { household },
            provider: playwright({ launchOptions: BROWSER }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
