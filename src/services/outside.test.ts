/*
 * Checks the exported addresses against the names set for the test build: the page address extends
 * the site's, and bot names become t.me links or an "@" handle.
 */
import { expect, it } from 'vitest';
import {
  PARTNER_SITE_URL,
  SHOP_BOT_HANDLE,
  SHOP_BOT_LINK,
  VPN_BOT_LINK,
  VPN_SITE_PAGE,
} from './outside';

it('leads to the site and the bots that the build names', () => {
  expect(PARTNER_SITE_URL).toBe('https://www.household.test');
  expect(VPN_SITE_PAGE).toBe('https://www.household.test/vpn');
  expect(VPN_BOT_LINK).toBe('https://t.me/household_vpn_bot');
  expect(SHOP_BOT_LINK).toBe('https://t.me/household_shop_bot');
  expect(SHOP_BOT_HANDLE).toBe('@household_shop_bot');
});
