/*
 * Checks Icon through computed styles and layout as well as attributes, so the stylesheet takes
 * part in the result. The tests render through draw, which attaches the markup to the document
 * because styles and sizes are resolved there. The hook after each test removes what was attached.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, expect, it } from 'vitest';
import { Icon, type IconName } from './Icon';

// Body and root element are shared between tests; a --gold left on the root would reach icons
// drawn later.
afterEach(() => {
  document.body.replaceChildren();
  document.documentElement.removeAttribute('style');
});

it('takes the line style from the set that holds the name', () => {
  const square = { cap: 'square', join: 'miter', width: '1.7' };
  const round = { cap: 'round', join: 'round', width: '1.6' };
  // The orbit set holds mic, so line changes nothing there; fan comes from the base set, where
  // line decides. In both, strokeWidth replaces the width alone.
  const cases = [
    [<Icon key="" name="mic" />, square],
    [<Icon key="" name="mic" line="round" />, square],
    [<Icon key="" name="mic" strokeWidth={2.4} />, { ...square, width: '2.4' }],
    [<Icon key="" name="fan" />, square],
    [<Icon key="" name="fan" line="round" />, round],
    [<Icon key="" name="fan" line="round" strokeWidth={2.4} />, { ...round, width: '2.4' }],
  ] as const;
  for (const [icon, expected] of cases) {
    const style = getComputedStyle(draw(icon));
    const drawn = {
      cap: style.strokeLinecap,
      join: style.strokeLinejoin,
      width: style.strokeWidth,
    };
    // Computed widths carry a unit, so 1.7 is expected as 1.7px. The props become the failure
    // message and tell which case broke.
    expect(drawn, JSON.stringify(icon.props)).toEqual({
      ...expected,
      width: `${expected.width}px`,
    });
  }
});

it('draws an empty box of the size asked for when nothing has the name', () => {
  // Plain objects inherit a constructor property, so looking the name up in one would find a
  // function; the maps in Icon give undefined.
  const svg = draw(<Icon name={'constructor' as IconName} size={14} />);
  expect(svg.childElementCount).toBe(0);
  expect(svg.getBoundingClientRect()).toMatchObject({ width: 14, height: 14 });
});

it('is an image with its title as label, and skipped without one', () => {
  const labelled = draw(<Icon name="lock" title="Закрыто" />);
  expect(labelled.getAttribute('role')).toBe('img');
  expect(labelled.getAttribute('aria-label')).toBe('Закрыто');
  expect(labelled.hasAttribute('aria-hidden')).toBe(false);
  // An empty title has to count as none, or the icon would become an image with an empty label.
  for (const title of [undefined, '']) {
    const plain = draw(<Icon name="lock" title={title} />);
    expect(plain.getAttribute('role')).toBe('presentation');
    expect(plain.getAttribute('aria-hidden')).toBe('true');
  }
});

it('recolours the accents of drawn icons when the look changes', () => {
  const filled = draw(<Icon name="shield" />).querySelector('.ic-acc') as Element;
  const stroked = draw(<Icon name="power" />).querySelector('.ic-acc-s') as Element;
  // The icons are drawn once, before the loop, so matching both colours shows that they follow the
  // variable without a new render.
  for (const gold of ['rgb(214, 173, 96)', 'rgb(244, 114, 182)']) {
    document.documentElement.style.setProperty('--gold', gold);
    expect(getComputedStyle(filled).fill).toBe(gold);
    expect(getComputedStyle(stroked).stroke).toBe(gold);
  }
});

function draw(icon: React.ReactElement): SVGSVGElement {
  const box = document.body.appendChild(document.createElement('div'));
  box.innerHTML = renderToStaticMarkup(icon);
  return box.firstElementChild as SVGSVGElement;
}
