import { describe, expect, it } from 'vitest';
import { formatInteger, formatLongDate, formatPercent, formatRubles } from '../formats';
import { PARTNER_SITE_URL } from '../outside';
import { EXAMPLE_CABINET, referralLink, referralShare } from './cabinet';
import { extendDailySeries, partnerPeriodStats } from './stats';
import { PARTNER_RANKS, partnerOfferLine, rankForReferrals, rankProgress } from './terms';

describe('ranks', () => {
  // The rows stand on both sides of each threshold. With 34, the way from 10 to 50 is 24 of 40
  // done, so 60 % and 16 left; beyond the last rank the progress stays at 100 with nothing
  // remaining.
  it.each([
    [0, 'Орбита', 'Орванта', 0, 10],
    [9, 'Орбита', 'Орванта', 90, 1],
    [10, 'Орванта', 'Космос', 0, 40],
    [34, 'Орванта', 'Космос', 60, 16],
    [49, 'Орванта', 'Космос', 98, 1],
    [50, 'Космос', undefined, 100, 0],
    [900, 'Космос', undefined, 100, 0],
  ])('with %i paying customers: %s, then %s', (count, name, next, percent, remaining) => {
    // The reversed ladder must give the same answer, so callers needn't sort the ranks.
    for (const ladder of [PARTNER_RANKS, PARTNER_RANKS.toReversed()]) {
      const progress = rankProgress(count, ladder);
      expect([progress.current.name, progress.next?.name]).toEqual([name, next]);
      expect(progress).toMatchObject({ percent, remaining });
    }
  });

  it('makes the offer of them, and none without ranks or a running programme', () => {
    expect(partnerOfferLine()).toBe('VPN: 10–35\u00a0% с оплат тех, кого вы привели');
    expect(partnerOfferLine(PARTNER_RANKS.slice(0, 1))).toContain('VPN: 10\u00a0%');
    // Without ranks or without models there is no rate to promise, so both cases fall back to this
    // one line.
    const soon = 'Скоро: ставки появятся вместе с программой';
    expect([partnerOfferLine([]), partnerOfferLine(PARTNER_RANKS, [])]).toEqual([soon, soon]);
    expect(() => rankForReferrals(1, [])).toThrow('at least one rank');
  });
});

describe('the example over a period', () => {
  // Reduces an entry to its values in the order of its fields, which lets the tables below stay
  // short. Empty texts are dropped, such as the code of the untagged remainder.
  const brief = (entry: object) => Object.values(entry).filter((value) => value !== '');

  // For 7 days the one SOS order pays its fixed 3000, the shop gets 927, and vpn takes the rest of
  // 16 250, that is 12 323, although scaling alone would give it 13 556.
  it.each([
    {
      days: 7,
      scale: 16_250 / 55_200,
      services: [
        ['vpn', 833, 193, 40, 12_323],
        ['sos-co', 28, 4, 1, 3000],
        ['shop', 77, 17, 6, 927],
      ],
      totals: [938, 214, 47, 16_250],
      campaigns: [
        ['channel', 'Свой канал', 477, 25, 8655],
        ['video', 'Видеообзор', 230, 12, 4180],
        ['blog', 'Личный блог', 91, 4, 1501],
      ],
      untagged: ['Без метки кампании', 140, 6, 1914],
    },
    {
      days: 30,
      scale: 1,
      services: EXAMPLE_CABINET.services.map(brief),
      totals: [3186, 726, 160, 55_200],
      campaigns: EXAMPLE_CABINET.campaigns.map(brief),
      untagged: ['Без метки кампании', 476, 20, 6500],
    },
    {
      days: 90,
      scale: 2.49,
      services: [
        ['vpn', 7047, 1628, 341, 114_604],
        ['sos-co', 239, 35, 5, 15_000],
        ['shop', 647, 144, 52, 7844],
      ],
      totals: [7933, 1807, 398, 137_448],
    },
  ])('of $days days', ({ days, scale, services, totals, campaigns, untagged }) => {
    const stats = partnerPeriodStats(EXAMPLE_CABINET, days);
    expect(stats.scale).toBeCloseTo(scale, 4);
    expect(stats.services.map(brief)).toEqual(services);
    expect(brief(stats.totals)).toEqual(totals);
    // The row for 90 days names no campaigns and no remainder, so these two checks are skipped
    // there.
    if (campaigns) expect(stats.campaigns.map(brief)).toEqual(campaigns);
    if (untagged) expect(brief(stats.untagged)).toEqual(untagged);
    expect(stats.dailyEarningsRub).toHaveLength(days);
  });

  it('goes on into the past with smaller days', () => {
    const series = extendDailySeries(EXAMPLE_CABINET.dailyEarningsRub, 90);
    // The first of 90 days lies 89 back, in the second repetition: the shift of 2 × 11 picks the
    // day worth 2120, and 2120 × 0.66 gives 1399.
    expect(series[0]).toBe(1399);
    expect(series.slice(-30)).toEqual(EXAMPLE_CABINET.dailyEarningsRub);
    expect(extendDailySeries([], 3)).toEqual([0, 0, 0]);
    // The seventh repetition would be below nothing.
    expect(extendDailySeries([100], 9)[0]).toBe(40);
  });
});

it('gives a link to copy only to a partner with a code', () => {
  expect(referralLink('код 1', 'vpn')).toBe(`${PARTNER_SITE_URL}/r/%D0%BA%D0%BE%D0%B4%201?s=vpn`);
  const live = { ...EXAMPLE_CABINET, origin: 'live' as const };
  expect(referralShare({ ...live, partnerCode: ' ab ' })).toEqual({
    kind: 'copy',
    link: `${PARTNER_SITE_URL}/r/ab`,
  });
  // A code of blanks counts as none, and a code alone doesn't turn an example into a live cabinet.
  expect(referralShare({ ...live, partnerCode: '  ' }).kind).toBe('explain');
  expect(referralShare({ ...EXAMPLE_CABINET, partnerCode: 'ab' }).kind).toBe('explain');
});

it('writes numbers and dates for Russian readers', () => {
  expect(formatRubles(82_400)).toBe('82\u00a0400\u00a0₽');
  // A small negative number must come out as "0" and not as "-0".
  expect([999, 1000, -1_234_567.5, -0.2].map(formatInteger)).toEqual([
    '999',
    '1\u00a0000',
    '-1\u00a0234\u00a0567',
    '0',
  ]);
  expect(formatPercent(1012.5)).toBe('1\u00a0012,5\u00a0%');
  // The dot before "г" accepts whichever kind of space the formatter puts there.
  expect(formatLongDate('2026-09-10')).toMatch(/^10 сентября 2026.г\.$/);
  // What isn't a full date comes back unchanged instead of as an invalid date.
  expect(['скоро', '2026-09', '2026-09-xx'].map(formatLongDate)).toEqual([
    'скоро',
    '2026-09',
    '2026-09-xx',
  ]);
});
