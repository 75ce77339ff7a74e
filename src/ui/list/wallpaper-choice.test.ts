import { afterEach, expect, it } from 'vitest';
import { useChatPrefs } from '../../chats/chat-prefs';
import { bareJid } from '../../common/jid';
import { setWallpaperFile } from './wallpaper-choice';

const PAPA = bareJid('papa@household.test');
const LIMIT = 2_500_000;

afterEach(() => {
  useChatPrefs.setState({ byJid: {} });
  document.body.replaceChildren();
});

it.each([
  [LIMIT, true],
  [LIMIT + 1, false],
])('a picture of %i bytes becomes the background: %s', async (size, isTaken) => {
  await setWallpaperFile(PAPA, new File([new Uint8Array(size)], 'sky.webp'));
  expect(Boolean(useChatPrefs.getState().get(PAPA).wallpaper)).toBe(isTaken);
  expect(document.querySelector('.toast') === null).toBe(isTaken);
});
