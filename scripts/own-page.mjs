/** As a browser calls this machine, or one that it reaches by a number. Any name can be made to lead here. */
const OWN = /^https?:\/\/(localhost|[\d.]+|\[[\da-f:]+\])(:\d+)?$/;

/**
 * Whether the page that asks has come from here. Every page in a browser can open a WebSocket to this
 * machine, and the passwords of the trial's accounts are no secret. Other programs name no page.
 */
export function isOwnPage({ origin, host }) {
  return !origin || (OWN.test(origin) && new URL(origin).host === host);
}
