import { expect, it } from 'vitest';
import { screenName } from './screen-name';

it('names screens in the language of the user', () => {
  const names = ['Entire screen', 'Screen 2', 'Экран 2', 'Screen recorder'].map(screenName);
  expect(names).toEqual(['Весь экран', 'Экран 2', 'Экран 2', 'Screen recorder']);
});
