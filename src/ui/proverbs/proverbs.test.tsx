import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { ProverbHint } from './ProverbHint';
import { pickProverb } from './pick-proverb';
import { PROVERBS } from './proverbs';

it('holds 1,200 different sentences that fit into the text field', () => {
  expect(new Set(PROVERBS).size).toBe(1200);
  expect(PROVERBS).toHaveLength(1200);
  const misfits = PROVERBS.filter(
    (proverb) => proverb.length < 12 || !/^[А-ЯЁ][а-яё ,:;–-]{0,46}[.!?]$/i.test(proverb),
  );
  expect(misfits).toEqual([]);
});

it('picks every proverb but the one on show, each with the same chance', () => {
  const shown = PROVERBS[7];
  const picked = PROVERBS.slice(1).map((_, index) =>
    pickProverb(shown, () => (index + 0.5) / 1199),
  );
  expect(picked).toEqual(PROVERBS.filter((proverb) => proverb !== shown));
});

it('crawls by the width of one copy, and stands still with motion off', () => {
  const field = document.body.appendChild(document.createElement('div'));
  field.style.cssText = 'position: relative; width: 300px; height: 40px;';
  const root = createRoot(field);
  flushSync(() => root.render(<ProverbHint proverb={'а'.repeat(48)} />));
  const [crawl] = document.getAnimations();
  const [first, second] = field.querySelectorAll('span');
  const startLeft = first?.getBoundingClientRect().left ?? Number.NaN;
  crawl?.pause();
  if (crawl) crawl.currentTime = 18_239.999;
  expect(second?.getBoundingClientRect().left).toBeCloseTo(startLeft, 0);

  document.documentElement.dataset.motion = 'off';
  expect(document.getAnimations()).toEqual([]);
  expect(field.querySelector('span + span')?.getClientRects()).toHaveLength(0);
  delete document.documentElement.dataset.motion;
  root.unmount();
  field.remove();
});
