/** What the partner programme pays: the ranks, and the terms of each service. */

import { formatPercent, formatRubles, NO_BREAK_SPACE } from '../formats';

/**
 * The ladder is not bound to be in order: the code below sorts by `minPaidReferrals` before it
 * searches, so that field alone decides which rank is higher. `key`, `name` and `rate` have no
 * part in it.
 */
export interface PartnerRank {
  key: string;
  name: string;
  /** Percent of what a customer pays whom the partner brought. */
  rate: number;
  /** Percent of what the customers of partners pay whom the partner brought. */
  secondLevelRate: number;
  /** The rank holds from this many paying customers on. */
  minPaidReferrals: number;
}

/**
 * The `model` field tells the variants apart. `amountRub` exists on a fixed bounty alone, so code
 * has to check `model` before it can read the amount.
 */
export type PartnerModel = {
  serviceId: string;
  /** What counts as a paid event. */
  paidEvent: string;
  note: string;
} & (
  | { model: 'revenue-share' }
  | { model: 'fixed-bounty'; amountRub: number }
  | { model: 'not-launched' }
);

/**
 * On the top rank `next` is undefined, `percent` is 100 and `remaining` is 0, so a caller must
 * handle a missing `next` before naming it.
 */
export interface RankProgress {
  current: PartnerRank;
  next: PartnerRank | undefined;
  percent: number;
  /** Paying customers still missing for the next rank. */
  remaining: number;
}

export const PARTNER_RANKS: readonly PartnerRank[] = [
  { key: 'orbita', name: 'Орбита', rate: 10, secondLevelRate: 2, minPaidReferrals: 0 },
  { key: 'orvanta', name: 'Орванта', rate: 25, secondLevelRate: 2, minPaidReferrals: 10 },
  { key: 'cosmos', name: 'Космос', rate: 35, secondLevelRate: 2, minPaidReferrals: 50 },
];

/**
 * `as const` keeps `model` a literal. Widened to `string`, the entries that spread this object
 * would no longer fit the `PartnerModel` union.
 */
const NOT_LAUNCHED = {
  model: 'not-launched',
  paidEvent: '',
  note: 'Программа не запущена.',
} as const;

export const PARTNER_MODELS: readonly PartnerModel[] = [
  {
    serviceId: 'vpn',
    model: 'revenue-share',
    paidEvent: 'оплаченная подписка',
    note: 'Действующая экономика: ранги и второй уровень уже работают в кабинете VPN.',
  },
  {
    serviceId: 'shop',
    model: 'revenue-share',
    paidEvent: 'оплаченный заказ',
    note: 'Предлагаемая модель. Магазин планируется отдельно, условия предварительные.',
  },
  {
    serviceId: 'sos-co',
    model: 'fixed-bounty',
    amountRub: 3000,
    paidEvent: 'оплаченный заказ компании',
    note: 'Предлагаемая модель. Цена работы под задачу, поэтому бонус фиксированный.',
  },
  { serviceId: 'sos', ...NOT_LAUNCHED },
  { serviceId: 'link', ...NOT_LAUNCHED },
  { serviceId: 'zerorev', ...NOT_LAUNCHED },
  { serviceId: 'dezad', ...NOT_LAUNCHED },
];

const PARTNER_SERVICE_TITLES: Record<string, string> = {
  vpn: 'VPN',
  shop: 'Магазин',
  sos: 'SOS',
  'sos-co': 'SOS компаниям',
  link: 'Link',
  zerorev: 'Zerorev',
  dezad: 'Dezad',
};

const PARTNER_OFFER_SOON = 'Скоро: ставки появятся вместе с программой';

/**
 * Sets the lowest rank apart as the fallback and takes the last higher one whose threshold is
 * reached. With the default ladder 12 customers give the rank from 10, and exactly 50 give the
 * rank from 50. A count below every threshold still gets the lowest rank; an empty ladder throws.
 */
export function rankForReferrals(count: number, ladder = PARTNER_RANKS): PartnerRank {
  const [lowest, ...higher] = sortRanks(ladder);
  if (!lowest) throw new Error('Partner ladder must contain at least one rank.');
  return higher.findLast((rank) => rank.minPaidReferrals <= count) ?? lowest;
}

/**
 * Measures the way between two thresholds, not from zero. For 30 customers the thresholds are 10
 * and 50, so the span is 40, the percentage (30 − 10) / 40 = 50, and 20 customers remain.
 */
export function rankProgress(count: number, ladder = PARTNER_RANKS): RankProgress {
  const current = rankForReferrals(count, ladder);
  // The strict comparison skips ranks that share the current threshold, so `span` is above zero
  // and the division below is sound.
  const next = sortRanks(ladder).find((rank) => rank.minPaidReferrals > current.minPaidReferrals);
  if (!next) return { current, next, percent: 100, remaining: 0 };
  const span = next.minPaidReferrals - current.minPaidReferrals;
  // This turns negative when the count lies under the lowest threshold, which is why the result is
  // clamped to 0–100 below.
  const percent = Math.round(((count - current.minPaidReferrals) / span) * 100);
  return {
    current,
    next,
    percent: Math.min(100, Math.max(0, percent)),
    remaining: Math.max(0, next.minPaidReferrals - count),
  };
}

/**
 * An id without a title is shown as it is, so a new service appears under its raw id until it gets
 * an entry in the table.
 */
export function partnerServiceTitle(id: string): string {
  return PARTNER_SERVICE_TITLES[id] ?? id;
}

export function partnerModelFor(
  serviceId: string,
  models = PARTNER_MODELS,
): PartnerModel | undefined {
  return models.find((model) => model.serviceId === serviceId);
}

export function partnerModelLabel(model: PartnerModel, rank: PartnerRank): string {
  switch (model.model) {
    case 'revenue-share':
      return `Доля с оплаты · ${formatPercent(rank.rate)}`;
    case 'fixed-bounty':
      return `Фикс ${formatRubles(model.amountRub)} за оплату`;
    case 'not-launched':
      return 'программа не запущена';
  }
}

/**
 * Only the `vpn` id counts as live. Any other launched model is reported as proposed, whatever its
 * terms, and so stays out of the offer line.
 */
export function partnerServiceStatus(model: PartnerModel): 'live' | 'proposed' | 'not-launched' {
  if (model.model === 'not-launched') return 'not-launched';
  return model.serviceId === 'vpn' ? 'live' : 'proposed';
}

/** The offer in one line: which services pay, and how much. */
export function partnerOfferLine(ladder = PARTNER_RANKS, models = PARTNER_MODELS): string {
  const titles = models
    .filter((model) => partnerServiceStatus(model) === 'live' && model.model === 'revenue-share')
    .map(({ serviceId }) => partnerServiceTitle(serviceId));
  // An empty ladder has to leave here, because `Math.min()` and `Math.max()` without arguments
  // give infinities.
  if (titles.length === 0 || ladder.length === 0) return PARTNER_OFFER_SOON;
  const rates = ladder.map(({ rate }) => rate);
  // The set folds equal ends into one: rates 10, 25 and 35 give "10–35", while a ladder with the
  // single rate 25 gives "25" and not "25–25".
  const range = [...new Set([Math.min(...rates), Math.max(...rates)])].join('–');
  return `${titles.join(', ')}: ${range}${NO_BREAK_SPACE}% с оплат тех, кого вы привели`;
}

/**
 * `toSorted` returns a new array, so neither the shared constant nor a caller's ladder changes its
 * order.
 */
function sortRanks(ladder: readonly PartnerRank[]): PartnerRank[] {
  return ladder.toSorted((a, b) => a.minPaidReferrals - b.minPaidReferrals);
}
