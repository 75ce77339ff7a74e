/**
 * The maker's places outside this application. The build names them, and each that it doesn't name
 * is empty: then no button leads there and no text speaks of it.
 */

const shopBot = import.meta.env.VITE_SHOP_BOT || '';

/** The maker's web site, without a slash at its end; referral links live there too. */
export const PARTNER_SITE_URL: string = (import.meta.env.VITE_SITE_URL || '').replace(/\/+$/, '');

export const VPN_SITE_PAGE = PARTNER_SITE_URL && `${PARTNER_SITE_URL}/vpn`;

export const VPN_BOT_LINK = telegramLink(import.meta.env.VITE_VPN_BOT || '');

export const SHOP_BOT_LINK = telegramLink(shopBot);

/** As people write it, with the "@". */
export const SHOP_BOT_HANDLE = shopBot && `@${shopBot}`;

function telegramLink(name: string): string {
  return name && `https://t.me/${name}`;
}
