/**
 * The system that this host serves, as Node.js names it. What only one system offers asks here, so that
 * it can be tried on any: `pretendWindows()` in `stand-in.ts` beside this file gives the environment in
 * which the host takes its computer for Windows, and a program of the test's own for PowerShell.
 */
export function hostSystem(): string {
  return process.env.ORVANTA_SYSTEM || process.platform;
}
