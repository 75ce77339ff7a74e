import { expect, it } from 'vitest';
import { findTailscaleLoginUrl } from './tailscale-login';

const PAGE = 'https://login.tailscale.com/a/1b2C3d';

it.each([
  [`To authenticate, visit:\n\n\t${PAGE}\n`, PAGE],
  [`{"AuthURL":"${PAGE}?next=/admin#top"}`, PAGE],
  ['HTTPS://LOGIN.Tailscale.com/a/1b2C3d', PAGE],
  ['', null],
  ['https://login.tailscale.com/admin', null],
  ['https://login.tailscale.com/b/1b2C3d', null],
  ['https://login.tailscale.com/a/../admin', null],
  ['https://login.tailscale.com/a/1b-2C', null],
  ['http://login.tailscale.com/a/1b2C3d', null],
  ['https://login.tailscale.com.example.org/a/1b2C3d', null],
  ['https://papa@login.tailscale.com/a/1b2C3d', null],
  ['https://login.tailscale.com:8443/a/1b2C3d', null],
  // Only the first one counts, and only where somebody would read it.
  [`https://login.tailscale.com/admin ${PAGE}`, null],
  [`${' '.repeat(8000)}${PAGE}`, null],
])('finds the login page in %j', (text, url) => {
  expect(findTailscaleLoginUrl(text)).toBe(url);
});
