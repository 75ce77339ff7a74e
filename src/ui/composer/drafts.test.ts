import { expect, it } from 'vitest';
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
