/** A cabinet's figures for another period than the one that it covers. */

import type { PartnerCabinet, PartnerCampaign, PartnerServiceEntry } from './cabinet';
import { PARTNER_MODELS, partnerModelFor } from './terms';

export interface PartnerPeriodStats {
  periodDays: number;
  /** By how much the cabinet's counts were multiplied. */
  scale: number;
  services: PartnerServiceEntry[];
  /**
   * Sums of the scaled and rounded services, not scaled sums, so the rows add up to them exactly.
   */
  totals: Omit<PartnerServiceEntry, 'serviceId'>;
  campaigns: PartnerCampaign[];
  /** What no campaign covers. */
  untagged: PartnerCampaign;
  dailyEarningsRub: number[];
}

export const PARTNER_PERIODS = [7, 30, 90] as const;

// Days before the known ones repeat them in another order, and smaller each time.
const CYCLE_SHIFT = 11;
/**
 * Each repetition loses another 17 %: 0.83, 0.66, 0.49 of the known value.
 */
const CYCLE_LOSS = 0.17;
/**
 * From the fourth repetition on this floor holds, since 1 − 0.68 would fall below it and later
 * ones would turn negative.
 */
const LEAST_SHARE = 0.4;

/**
 * The daily series comes first and sets everything else: its sum is the target, and the target
 * against the known sum is the scale for all counts. For 7 days of the example that is 16 250 / 55
 * 200, about 0.294. The cabinet itself isn't changed.
 */
export function partnerPeriodStats(
  cabinet: PartnerCabinet,
  days: number,
  models = PARTNER_MODELS,
): PartnerPeriodStats {
  const known = cabinet.dailyEarningsRub;
  const base = sumSeries(known);
  const isOwnPeriod = days === cabinet.periodDays;
  const dailyEarningsRub = isOwnPeriod ? [...known] : extendDailySeries(known, days);
  const target = sumSeries(dailyEarningsRub);
  // Without known earnings there is nothing to compare with, so the counts stay as they are.
  const scale = isOwnPeriod || base === 0 ? 1 : target / base;
  const services = scalePartnerServices(cabinet, models, scale, target);
  const totals = sumPartnerServices(services);
  const campaigns = cabinet.campaigns.map((campaign) => ({
    ...campaign,
    clicks: Math.round(campaign.clicks * scale),
    paidOrders: Math.round(campaign.paidOrders * scale),
    earnedRub: Math.round(campaign.earnedRub * scale),
  }));
  // Taken from the rounded campaigns, so that campaigns and remainder together give the totals
  // exactly.
  const untaggedOf = (field: 'clicks' | 'paidOrders' | 'earnedRub') =>
    totals[field] - sumSeries(campaigns.map((campaign) => campaign[field]));
  const untagged = {
    code: '',
    name: 'Без метки кампании',
    clicks: untaggedOf('clicks'),
    paidOrders: untaggedOf('paidOrders'),
    earnedRub: untaggedOf('earnedRub'),
  };
  return { periodDays: days, scale, services, totals, campaigns, untagged, dailyEarningsRub };
}

/**
 * A shorter period takes the newest days, a longer one keeps them at the end and fills in the past
 * before them. An empty series gives zeros.
 */
export function extendDailySeries(series: readonly number[], days: number): number[] {
  const { length } = series;
  if (length === 0) return Array<number>(days).fill(0);
  if (days <= length) return series.slice(length - days);
  return Array.from({ length: days }, (_, index) => {
    // Counted from the newest day, so that cycle 0 is the known series, unchanged.
    const back = days - 1 - index;
    const cycle = Math.floor(back / length);
    const position = length - 1 - (back % length);
    // The remainder keeps the shifted position inside the series, whatever its length.
    const value = series[(position + CYCLE_SHIFT * cycle) % length] ?? 0;
    return Math.round(value * Math.max(LEAST_SHARE, 1 - CYCLE_LOSS * cycle));
  });
}

/** What rounding leaves over goes to the largest share, so that the sum is the daily series' one. */
function scalePartnerServices(
  cabinet: PartnerCabinet,
  models: typeof PARTNER_MODELS,
  scale: number,
  target: number,
): PartnerServiceEntry[] {
  // A fixed bounty is paid per whole order, so it follows the rounded count: 2 orders × 0.294
  // round to 1, which pays 3000.
  const services = cabinet.services.map((entry) => {
    const model = partnerModelFor(entry.serviceId, models);
    const paidOrders = Math.round(entry.paidOrders * scale);
    return {
      serviceId: entry.serviceId,
      clicks: Math.round(entry.clicks * scale),
      registrations: Math.round(entry.registrations * scale),
      paidOrders,
      earnedRub:
        model?.model === 'fixed-bounty'
          ? paidOrders * model.amountRub
          : Math.round(entry.earnedRub * scale),
    };
  });
  // Only revenue shares may take the remainder, because a bounty must stay a multiple of its
  // amount. Without such a service the sum can differ from the target.
  const [largest] = services
    .filter(({ serviceId }) => partnerModelFor(serviceId, models)?.model === 'revenue-share')
    .toSorted((a, b) => b.earnedRub - a.earnedRub);
  // Changes the entry inside services, which is why the list is returned after this step.
  if (largest) largest.earnedRub += target - sumPartnerServices(services).earnedRub;
  return services;
}

function sumPartnerServices(services: readonly PartnerServiceEntry[]) {
  const sum = (field: 'clicks' | 'registrations' | 'paidOrders' | 'earnedRub') =>
    sumSeries(services.map((entry) => entry[field]));
  return {
    clicks: sum('clicks'),
    registrations: sum('registrations'),
    paidOrders: sum('paidOrders'),
    earnedRub: sum('earnedRub'),
  };
}

function sumSeries(series: readonly number[]): number {
  return series.reduce((sum, value) => sum + value, 0);
}
