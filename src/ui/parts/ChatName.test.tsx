import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { chatName } from '../../chats/chat-name';
import { useChatPrefs } from '../../chats/chat-prefs';
import { knownNames } from '../../chats/known-names';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { ChatName } from './ChatName';

/** It could be the own server's up to there. */
const FAR = 'papa@household.test-xy.ru';

it.each([
  ['alone', FAR],
  ['that somebody has introduced', `${FAR} (Папа)`],
])('keeps the end of an address %s in sight where there is little room', async (_case, name) => {
  const box = document.body.appendChild(document.createElement('h1'));
  box.style.cssText = 'display: flex; width: 130px; font: 16px sans-serif';
  const root = createRoot(box);
  root.render(<ChatName jid={bareJid(FAR)} name={name} />);
  await expect.poll(() => box.textContent).toBe(name);
  const words = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
  while (!words.nextNode()?.textContent?.includes('xy.ru'));
  const end = document.createRange();
  end.selectNodeContents(words.currentNode);
  end.setStart(words.currentNode, (words.currentNode.textContent?.length ?? 0) - 5);
  const { left, right } = end.getBoundingClientRect();
  const room = box.getBoundingClientRect();
  expect([left > room.left, right <= room.right]).toEqual([true, true]);
  root.unmount();
  box.remove();
});

function Names() {
  const contacts = useSession((session) => session.contacts);
  return contacts.map(({ jid, name }) => <ChatName key={jid} jid={jid} name={name} />);
}

it('shows the address of whoever the server calls like somebody else', async () => {
  const people = ['papa', 'evil'].map((user) => bareJid(`${user}@household.test`));
  useSession.getState().setOnline('mama@household.test/desk');
  // One of the letters is Latin.
  const alike = ['Папа', 'Пaпа'];
  const call = (names: string[]) =>
    useSession.getState().setContacts(people.map((jid, at) => ({ jid, name: names[at] ?? '' })));
  const box = document.body.appendChild(document.createElement('div'));
  const root = createRoot(box);
  root.render(<Names />);
  call(alike);
  await expect.poll(() => box.textContent).toBe(`${alike[0]} · papa${alike[1]} · evil`);
  // Nor does it help to give the first one another name.
  for (const jid of people) knownNames().note([{ jid, name: jid === people[0] ? 'Папа' : 'Вася' }]);
  call(['Вася', 'Папа']);
  await expect.poll(() => box.textContent).toBe('Вася · papaПапа · evil');
  // Once the server is honest again, everybody has their own name.
  for (const jid of people) knownNames().note([{ jid, name: jid === people[0] ? 'Вася' : 'Папа' }]);
  call(['Папа', 'Вася']);
  await expect.poll(() => box.textContent).toBe('ВасяПапа');
  // The user calls somebody like another one, whose name stands as it was.
  const { setNickname } = useChatPrefs.getState();
  setNickname(bareJid('evil@household.test'), 'Папа');
  await expect.poll(() => box.textContent).toBe('ВасяПапа · papa');
  setNickname(bareJid('evil@household.test'), '');
  await expect.poll(() => box.textContent).toBe('ВасяПапа');
  // Nor does an account that is called like somebody's name.
  const namesake = bareJid('папа@household.test');
  expect(chatName(namesake)).toBe(namesake);
  useSession.getState().setContacts([{ jid: namesake, name: 'папа' }]);
  await expect.poll(() => box.textContent).toContain('папа@household.test');
  root.unmount();
  box.remove();
  useSession.getState().reset();
});
