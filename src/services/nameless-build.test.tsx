/*
 * Renders each page of the services registry with every partner, shop and support address replaced
 * by nothing, and checks that no text left over mentions a bot or a helper. The help texts that
 * come from functions are checked first, then the pages one after another, with their help panels
 * open. The mocks replace whole modules, so they hold for everything the pages import.
 */
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { useSettings } from '../platform/settings';
import { helpTopicsFor } from './assistant/knowledge';
import { SERVICES } from './registry';
import { passportTexts } from './relay/texts';
import { ServiceView } from './ServiceView';

vi.mock('./outside', () => ({
  PARTNER_SITE_URL: '',
  VPN_SITE_PAGE: '',
  VPN_BOT_LINK: '',
  SHOP_BOT_LINK: '',
  SHOP_BOT_HANDLE: '',
}));
vi.mock('../platform/build', async (load) => ({ ...(await load()), SUPPORT_CHAT_URL: '' }));

/**
 * The lookbehind skips words that merely contain these letters: "работает" passes, while "бот" or
 * "боте" at the start of a word is caught.
 */
const OUTSIDE = /(?<!\p{L})бот|откроется Telegram|выберите задачу/iu;

it('speaks of no bot and no helper that the build doesn’t name', async () => {
  useSettings.setState({ passportRelayUrl: 'https://relay.test' });
  useSession.setState({ jid: bareJid('mama@household.test') });
  const answers = helpTopicsFor(false).map(({ answer }) => answer);
  expect(
    [...answers, passportTexts(false).passportHelp].filter((text) => OUTSIDE.test(text)),
  ).toEqual([]);
  for (const { id, title } of SERVICES) {
    const root = createRoot(document.body.appendChild(document.createElement('div')));
    root.render(<ServiceView id={id} onBack={() => {}} />);
    await expect.poll(() => document.body.textContent).toContain(title);
    // Help buttons are counted only once no status element is left, or those of a page still
    // loading would be missed.
    await expect.poll(() => document.querySelector('[role=status]')).toBeNull();
    const helps = document.querySelectorAll<HTMLElement>('.help-btn');
    for (const help of helps) help.click();
    await expect.poll(() => document.querySelectorAll('.help-panel')).toHaveLength(helps.length);
    expect(document.body.textContent).not.toMatch(OUTSIDE);
    root.unmount();
  }
  useSession.getState().reset();
});
