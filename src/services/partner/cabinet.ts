/** What a partner's cabinet holds, the example that is shown until there is one, and its link. */

import { PARTNER_SITE_URL, VPN_BOT_LINK } from '../outside';

export interface PartnerCabinet {
  /**
   * Only 'live' removes the example marks and allows a link to copy.
   */
  origin: 'example' | 'live';
  /** The partner's part of referral links. */
  partnerCode: string;
  /** How many days the statistics cover. */
  periodDays: number;
  /**
   * Decides the rank and the progress to the next one, whatever period is shown.
   */
  paidFirstLevelReferrals: number;
  secondLevelPartners: number;
  /**
   * The balance and the lifetime sum are shown as they are, and are never scaled to a period.
   */
  balanceRub: number;
  lifetimeEarnedRub: number;
  services: readonly PartnerServiceEntry[];
  /**
   * Together they should not exceed the services' figures, because the difference is shown as
   * untagged: the example has 3186 clicks, 2710 of them from campaigns, which leaves 476.
   */
  campaigns: readonly PartnerCampaign[];
  /** The newest first. */
  payouts: readonly PartnerPayout[];
  /** One number for each day, the oldest first. */
  dailyEarningsRub: readonly number[];
}

export interface PartnerServiceEntry {
  /**
   * Matched with the partner models to find the title and the way of payment.
   */
  serviceId: string;
  clicks: number;
  registrations: number;
  paidOrders: number;
  earnedRub: number;
}

/** What came through the links with one tag. */
export interface PartnerCampaign {
  code: string;
  name: string;
  clicks: number;
  paidOrders: number;
  earnedRub: number;
}

interface PartnerPayout {
  /** As 2026-09-10. */
  date: string;
  amountRub: number;
  method: string;
  status: 'pending' | 'paid';
}

/** What the page can do with the referral link. */
export type PartnerShare = { kind: 'copy'; link: string } | { kind: 'explain'; reason: string };

const REFERRAL_PATH = '/r/';

const EXAMPLE_LINK_REASON =
  'Это пример – своей ссылки пока нет. Она появится, когда программа заработает.';

/**
 * Fixed once when the module loads; it mentions the bot only if the build names it.
 */
const METHOD = `звёздами${VPN_BOT_LINK && ' в боте'}`;

/**
 * The figures have to agree with each other: dailyEarningsRub holds 30 numbers, as periodDays
 * says, and their sum of 55 200 equals what the three services earned (46 050 + 6000 + 3150).
 * Otherwise the largest share would be changed to make up the difference.
 */
export const EXAMPLE_CABINET: PartnerCabinet = {
  origin: 'example',
  partnerCode: '',
  periodDays: 30,
  paidFirstLevelReferrals: 34,
  secondLevelPartners: 12,
  balanceRub: 82_400,
  lifetimeEarnedRub: 186_400,
  services: [
    { serviceId: 'vpn', clicks: 2830, registrations: 654, paidOrders: 137, earnedRub: 46_050 },
    { serviceId: 'sos-co', clicks: 96, registrations: 14, paidOrders: 2, earnedRub: 6000 },
    { serviceId: 'shop', clicks: 260, registrations: 58, paidOrders: 21, earnedRub: 3150 },
  ],
  campaigns: [
    { code: 'channel', name: 'Свой канал', clicks: 1620, paidOrders: 84, earnedRub: 29_400 },
    { code: 'video', name: 'Видеообзор', clicks: 780, paidOrders: 41, earnedRub: 14_200 },
    { code: 'blog', name: 'Личный блог', clicks: 310, paidOrders: 15, earnedRub: 5100 },
  ],
  payouts: [
    { date: '2026-09-10', amountRub: 12_000, method: METHOD, status: 'pending' },
    { date: '2026-08-27', amountRub: 32_000, method: METHOD, status: 'paid' },
    { date: '2026-08-13', amountRub: 28_500, method: METHOD, status: 'paid' },
    { date: '2026-07-30', amountRub: 19_400, method: METHOD, status: 'paid' },
    { date: '2026-07-16', amountRub: 24_100, method: METHOD, status: 'paid' },
  ],
  dailyEarningsRub: [
    ...[1140, 1180, 1360, 1320, 1510, 1730, 1290, 1420, 1690, 1440],
    ...[1780, 1760, 1910, 1570, 1820, 1940, 2060, 1730, 1980, 2090],
    ...[2240, 1870, 2120, 2260, 2310, 1990, 2280, 2470, 2550, 2390],
  ],
};

/**
 * The code is encoded and may hold any letters: "код 1" becomes %D0%BA%D0%BE%D0%B4%201. The
 * service goes in as it is, so it must be an id that needs no encoding, such as vpn.
 */
export function referralLink(code: string, service?: string): string {
  const link = PARTNER_SITE_URL + REFERRAL_PATH + encodeURIComponent(code);
  return service ? `${link}?s=${service}` : link;
}

/**
 * A link needs three things: a live cabinet, a code that isn't blank, and a site named by the
 * build. Spaces around the code are dropped, so " ab " gives /r/ab.
 */
export function referralShare(cabinet: PartnerCabinet): PartnerShare {
  const code = cabinet.partnerCode.trim();
  return cabinet.origin === 'live' && code && PARTNER_SITE_URL
    ? { kind: 'copy', link: referralLink(code) }
    : { kind: 'explain', reason: EXAMPLE_LINK_REASON };
}
