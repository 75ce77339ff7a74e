import { Profiler } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { ChatList } from '../list/ChatList';
import { ChatHeader } from './ChatHeader';

const PAPA = { jid: bareJid('papa@household.test'), name: 'Папа' };
const ROOM = {
  jid: bareJid('family@groups.household.test'),
  name: 'Семья',
  kind: 'group',
} as const;

it('draws nothing but what shows who is there, however fast people come, talk and go', async () => {
  const session = useSession.getState();
  session.setOnline('mama@household.test/desk');
  session.setContacts([PAPA, ROOM]);
  let drawn: string[] = [];
  const note = (id: string) => drawn.push(id);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() =>
    root.render(
      <>
        <Profiler id="list" onRender={note}>
          <ChatList />
        </Profiler>
        <Profiler id="papa" onRender={note}>
          <ChatHeader contact={PAPA} title="Папа" />
        </Profiler>
        <Profiler id="family" onRender={note}>
          <ChatHeader contact={ROOM} title="Семья" />
        </Profiler>
      </>,
    ),
  );
  await expect.element(page.getByText('не в сети')).toBeVisible();

  session.setMucJoined(ROOM.jid, true);
  const nicks = Array.from({ length: 10 }, (_, index) => `Гость ${index}`);
  for (const nick of nicks) {
    session.setMucOccupant(ROOM.jid, nick, true);
    session.setMucCallState(ROOM.jid, nick, true, true);
  }
  await expect.element(page.getByText('10 в группе')).toBeVisible();
  await expect.element(page.getByText('Войти в звонок · 10')).toBeVisible();
  drawn = [];
  for (let change = 0; change < 100; change++) {
    const nick = nicks[change % 10] ?? '';
    flushSync(() => session.setMucCallState(ROOM.jid, nick, true, change % 3 === 0));
    flushSync(() => session.setMucOccupant(ROOM.jid, nick, true, bareJid(`${change}@x.test`)));
  }
  expect(drawn).toEqual([]);

  flushSync(() => session.setResourceOnline(`${PAPA.jid}/phone`, true));
  flushSync(() => session.setResourceOnline(`${PAPA.jid}/desk`, true));
  expect(drawn).toEqual(['papa']);
  flushSync(() => session.setMucOccupant(ROOM.jid, 'Гость 3', false));
  expect(drawn).toEqual(['papa', 'family']);
  await expect.element(page.getByText('9 в группе')).toBeVisible();
  root.unmount();
  session.reset();
});

it('speaks in nobody’s name about a group: its subject stands there as a quotation', async () => {
  const session = useSession.getState();
  session.setOnline('mama@household.test/desk');
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<ChatHeader contact={{ ...ROOM, subject: 'Папа в сети' }} title="Семья" />);
  await expect.element(page.getByText('в группе · «Папа в сети»')).toBeVisible();
  root.unmount();
  session.reset();
});
