import { expect, it } from 'vitest';
import {
  extractLink,
  onSharedLink,
  peekSharedLink,
  startShareIntake,
  takeSharedLink,
  titleFromShareText,
} from './share-intake';

it('reads link and title out of what people share', () => {
  const text = 'Песня  дня: https://music.test/track/7). ';
  expect(extractLink(text)).toBe('https://music.test/track/7');
  expect(titleFromShareText(text)).toBe('Песня дня');
  expect(titleFromShareText('https://music.test/7', ' - Тема: ')).toBe('Тема');
  expect(extractLink('просто текст')).toBe('');
});

it('takes a shared link from the address once, and leaves the rest of the address', () => {
  const before = location.href;
  const address = new URL(before);
  address.searchParams.set('share_text', 'Песня https://music.test/7).');
  address.searchParams.set('other', '1');
  history.replaceState({ kept: true }, '', address);
  const heard: string[] = [];
  onSharedLink(({ url }) => heard.push(url));
  startShareIntake();
  expect(heard).toEqual(['https://music.test/7']);
  expect(new URLSearchParams(location.search).get('other')).toBe('1');
  expect(location.search).not.toContain('share_text');
  expect(history.state).toEqual({ kept: true });
  expect(peekSharedLink()).toMatchObject({ title: 'Песня', source: 'web' });
  expect([takeSharedLink()?.url, takeSharedLink()]).toEqual(['https://music.test/7', null]);
  history.replaceState(null, '', before);
});

it('reads the longest share in no time', { timeout: 10_000 }, () => {
  const long = (mark: string) => `x${mark.repeat(500_000)}x`;
  expect(extractLink(`https://a.ru/${long('.')}`)).toHaveLength(500_015);
  expect(titleFromShareText(long('-'))).toHaveLength(1);
});
