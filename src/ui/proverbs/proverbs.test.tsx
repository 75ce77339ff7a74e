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

it.each([300, 900])('crawls through a field of %i px at a reading pace', async (width) => {
  const { field, end } = drawHint(width);
  await expect.poll(() => document.getAnimations()).toHaveLength(1);
  const [crawl] = document.getAnimations();
  const passMs = Number(crawl?.effect?.getTiming().duration);
  crawl?.pause();
  const leftAt = (timeMs: number, copy: number) => {
    if (crawl) crawl.currentTime = timeMs;
    return field.querySelectorAll('span')[copy]?.getBoundingClientRect().left ?? Number.NaN;
  };
  const speed = leftAt(0, 0) - leftAt(1000, 0);
  expect(speed).toBeGreaterThan(10);
  expect(speed).toBeLessThan(30);
  expect(leftAt(passMs - 0.001, 1)).toBeCloseTo(leftAt(0, 0), 0);
  end();
});

it('stands still as one copy with motion off', () => {
  document.documentElement.dataset.motion = 'off';
  const { field, end } = drawHint(300);
  expect(document.getAnimations()).toEqual([]);
  expect(field.querySelectorAll('span')[1]?.getClientRects()).toHaveLength(0);
  delete document.documentElement.dataset.motion;
  end();
});

function drawHint(width: number) {
  const field = document.body.appendChild(document.createElement('div'));
  field.style.cssText = `position: relative; width: ${width}px; height: 40px;`;
  const root = createRoot(field);
  flushSync(() => root.render(<ProverbHint proverb="Тише едешь – дальше будешь, а поспешишь." />));
  return {
    field,
    end() {
      root.unmount();
      field.remove();
    },
  };
}
