/*
 * Checks that the resource name lasts within a session, changes once forgotten, and is never built
 * on a malformed stored tail.
 */
import { beforeEach, expect, it } from 'vitest';
import { forgetXmppResource, xmppResourceName } from './resource';

const KEY = 'ruredazidar-xmpp-resource';

beforeEach(() => sessionStorage.clear());

it('keeps the name of this device until another session takes it', () => {
  const name = xmppResourceName();
  expect(name).toMatch(/^ruredazidar\.web\.[a-z0-9]{6}$/);
  expect(xmppResourceName()).toBe(name);
  forgetXmppResource();
  expect(xmppResourceName()).not.toBe(name);
});

// Too short, a capital letter, too long: each breaks the rule of six characters from a-z and 0-9.
it.each(['abc12', 'Abc123', 'abc1234'])('replaces the stored tail %j', (tail) => {
  sessionStorage.setItem(KEY, tail);
  const name = xmppResourceName();
  expect(name).not.toContain(tail);
  expect(name.endsWith(sessionStorage.getItem(KEY) ?? '?')).toBe(true);
});
