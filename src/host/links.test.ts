import { expect, it } from 'vitest';
import { isOpenableExternalUrl, isSamePage } from './links';

it.each([
  ['https://example.com/a?b#c', true],
  ['http://example.com', true],
  ['tg://resolve?domain=x', true],
  ['mailto:mama@household.test', true],
  ['https://', false],
  ['javascript:alert(1)', false],
  ['file:///etc/passwd', false],
  ['data:text/html,x', false],
  ['example.com', false],
  [`https://example.com/${'x'.repeat(4096)}`, false],
])('hands %s to the system: %s', (url, isAllowed) => {
  expect(isOpenableExternalUrl(url)).toBe(isAllowed);
});

it.each([
  ['file:///app/dist/index.html?share_text=x#chat', true],
  ['file:///app/dist/other.html', false],
  ['file://server/app/dist/index.html', false],
  ['https://example.com/app/dist/index.html', false],
  ['', false],
])('takes %j for the application: %s', (url, isOwn) => {
  expect(isSamePage(url, 'file:///app/dist/index.html')).toBe(isOwn);
});
