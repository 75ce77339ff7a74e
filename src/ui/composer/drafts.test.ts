import { expect, it, vi } from 'vitest';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { flushDelayedWrites } from '../../platform/delayed-write';
import { clearAllChatDrafts, getChatDraft, setChatDraft } from './drafts';

const KEY = 'orvanta.chatDrafts.anna@household.test';
const PAPA = bareJid('papa@household.test');
const BABA = bareJid('baba@household.test');

it('keeps what another tab has begun to write, until the user logs out', () => {
  localStorage.clear();
  useSession.setState({ jid: bareJid('anna@household.test/desk') });
  setChatDraft(PAPA, 'Купи');
  flushDelayedWrites();
  const stored = () => JSON.parse(localStorage.getItem(KEY) ?? '{}');
  localStorage.setItem(KEY, JSON.stringify({ ...stored(), [BABA]: { text: 'Как', at: 1 } }));
  setChatDraft(PAPA, 'Купи хлеба');
  flushDelayedWrites();
  expect(stored()).toMatchObject({ [PAPA]: { text: 'Купи хлеба' }, [BABA]: { text: 'Как' } });
  setChatDraft(PAPA, '');
  flushDelayedWrites();
  expect(Object.keys(stored())).toEqual([BABA]);

  clearAllChatDrafts();
  expect([getChatDraft(PAPA), localStorage.getItem(KEY)]).toEqual(['', null]);
});

it('has a draft on the disk as soon as a phone hides the page', () => {
  setChatDraft(PAPA, 'Молоко и');
  expect(localStorage.getItem(KEY)).toBeNull();
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  expect(localStorage.getItem(KEY)).toContain('Молоко и');
});
