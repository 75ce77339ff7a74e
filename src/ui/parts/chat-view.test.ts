import { beforeEach, expect, it } from 'vitest';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { openChat, useChatView } from './chat-view';

const MAMA = bareJid('mama@household.test');
const PAPA = bareJid('papa@household.test');

const view = () => useChatView.getState();

beforeEach(() => {
  useSession.getState().reset();
  useSession.getState().setOnline('anna@household.test/desk');
  useSession.getState().setContacts([
    { jid: MAMA, name: 'Мама', unread: 3 },
    { jid: PAPA, name: 'Папа' },
  ]);
});

it('opens a chat at its unread messages, which nobody has seen yet', () => {
  openChat(MAMA);
  expect(view().unreadAtOpening).toBe(3);
  expect(useSession.getState().totalUnread()).toBe(3);
});

it('jumps to a found message, also in the chat that is open', () => {
  openChat(MAMA, 'first');
  expect(view()).toMatchObject({ jumpTarget: { id: 'first' }, unreadAtOpening: 0 });
  view().endJump();
  openChat(MAMA, 'second');
  expect(view().jumpTarget?.id).toBe('second');
});

it('starts afresh in another chat, whoever opens it', () => {
  openChat(MAMA, 'found');
  view().openSearch();
  view().setQuery('хлеб');
  view().toggleMembers(true);
  useSession.getState().setActive(bareJid(`${MAMA}/phone`));
  expect(view()).toMatchObject({ query: 'хлеб', isMembersOpen: true });
  useSession.getState().setActive(PAPA);
  expect(view()).toMatchObject({
    isSearchOpen: false,
    query: '',
    isMembersOpen: false,
    jumpTarget: null,
  });
});
