import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { seededRandom } from '../seeded-random';
import { avatarToneIndex, PlanetAvatar } from './PlanetAvatar';
import { PlanetBadge } from './PlanetBadge';
import { planetLevel } from './planet-levels';

let root: Root;

beforeEach(() => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  root = createRoot(document.body.appendChild(document.createElement('div')));
});

afterEach(() => {
  act(() => root.unmount());
  document.body.replaceChildren();
  delete document.documentElement.dataset.motion;
});

it('repeats the same numbers for the same seed', () => {
  const random = seededRandom(7919);
  expect([random(), random(), random()]).toEqual([
    0.6900994984898716, 0.7416439699009061, 0.37708328501321375,
  ]);
});

it('takes the nearest of the 25 levels', () => {
  const cases = [
    [undefined, 1],
    [Number.NaN, 1],
    [Number.POSITIVE_INFINITY, 1],
    [-3, 1],
    [2.5, 3],
    [25.4, 25],
    [99, 25],
  ] as const;
  for (const [asked, level] of cases) expect(planetLevel(asked).level, `${asked}`).toBe(level);
});

it('gives every address the tone it has on other devices', () => {
  expect(
    ['anna@household.test', 'Мама', '😀 Кот', ''].map((text) => avatarToneIndex(text)),
  ).toEqual([1, 2, 5, 0]);
});

it('shows the first letter of the name, else of the address', () => {
  const letters = [
    [{ name: ' ёжик', jid: 'anna@household.test' }, 'Ё'],
    [{ name: '', jid: 'anna@household.test' }, 'A'],
    [{ name: '👩🏽‍🚀 Катя' }, '👩🏽‍🚀'],
    [{ name: '🇷🇺🇷🇺' }, '🇷🇺'],
    [{ name: 'и\u0306од' }, 'И\u0306'],
    [{ name: '  ' }, '?'],
    [{}, '?'],
  ] as const;
  for (const [person, letter] of letters) {
    act(() => root.render(<PlanetAvatar {...person} />));
    expect(document.querySelector('text')?.textContent).toBe(letter);
  }
});

it('follows the level stored for the contact, unless it is given one', () => {
  const setLevel = (profileLevel: number) =>
    useSession.setState({
      contacts: [{ jid: bareJid('Anna@household.test'), name: 'Анна', profileLevel }],
    });
  setLevel(13);
  const jid = 'anna@household.test/phone';
  act(() =>
    root.render([
      <PlanetAvatar key="stored" jid={jid} />,
      <PlanetAvatar key="given" jid={jid} level={6} />,
    ]),
  );
  expect(labels()).toEqual(['коричневый карлик, уровень 13', 'луна, уровень 6']);

  act(() => setLevel(24));
  expect(labels()).toEqual(['галактика, уровень 24', 'луна, уровень 6']);
});

it('gives each person a planet of their own, which they keep', () => {
  const { setOnline, setContacts, reset } = useSession.getState();
  setOnline('mama@household.test/desk');
  const people = ['Анна', 'Боря'].map((name) => ({ jid: bareJid(`${name}@household.test`), name }));
  act(() => setContacts(people));
  act(() => root.render(people.map(({ jid }) => <PlanetAvatar key={jid} jid={jid} />)));
  const shown = labels();
  expect(new Set(shown).size).toBe(2);
  // The server names them again.
  act(() => setContacts(people));
  expect(labels()).toEqual(shown);
  act(reset);
});

it('draws every level as pictures that load, and moves none of them with motion off', async () => {
  const levels = Array.from({ length: 25 }, (_, index) => index + 1);
  act(() => root.render(levels.map((level) => <PlanetBadge key={level} level={level} />)));
  for (const image of document.querySelectorAll('image')) {
    const picture = new Image();
    picture.src = image.href.baseVal;
    await picture.decode();
  }
  expect(document.getAnimations().length).toBeGreaterThan(0);
  document.documentElement.dataset.motion = 'off';
  expect(document.getAnimations()).toEqual([]);
});

function labels() {
  return [...document.querySelectorAll('svg')].map((badge) => badge.getAttribute('aria-label'));
}
