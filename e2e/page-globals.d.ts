import type { PlatformBridge } from '../src/common/bridge';

// What functions see that a test runs in the client's page.
declare global {
  const ruredazidar: PlatformBridge;
}
