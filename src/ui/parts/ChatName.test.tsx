import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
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

it('shows the address of whoever the server calls like somebody else', async () => {
  const people = ['papa', 'evil'].map((user) => bareJid(`${user}@household.test`));
  useSession.getState().setOnline('mama@household.test/desk');
  useSession.getState().setContacts(people.map((jid) => ({ jid, name: 'Папа' })));
  const box = document.body.appendChild(document.createElement('div'));
  const root = createRoot(box);
  root.render(people.map((jid) => <ChatName key={jid} jid={jid} name="Папа" />));
  await expect.poll(() => box.textContent).toBe('Папа · papaПапа · evil');
  root.unmount();
  box.remove();
  useSession.getState().reset();
});
