import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { beforeAll } from 'vitest';
import { figure } from '../../../bench/figure';
import { findContact } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import { NEW_CABIN } from './CabinForm';
import { CabinList } from './CabinList';
import { CabinRowButton } from './CabinRowButton';
import { CabinTile } from './CabinTile';
import { CabinTiles } from './CabinTiles';
import { ME, makeFamily, OLYA, talk } from './family.fixture';

const MESSAGES = 20;

let draws = 0;
let chatDraws = 0;
let count = 0;

beforeAll(() => {
  countDraws(CabinRowButton);
  countDraws(CabinTile);
  makeFamily();
  talk();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() =>
    root.render(
      <>
        <CabinList draft={NEW_CABIN} onDraft={() => {}} />
        <CabinTiles onTunora={() => {}} />
        <ChatLine />
      </>,
    ),
  );
  if (draws === 0) throw new Error('nothing was drawn');
});

/** Rows and tiles drawn in a second in which another chat gets 20 messages; its own line has to be. */
figure('cabin.redraw', {
  unit: 'draws',
  rounds: 3,
  async value() {
    draws = 0;
    await receive();
    return draws;
  },
  async baseline() {
    chatDraws = 0;
    await receive();
    return chatDraws;
  },
});

function ChatLine() {
  chatDraws++;
  return useSession(({ contacts }) => findContact(contacts, OLYA)?.lastPreview);
}

/** A production build of React tells nobody what it draws. */
function countDraws(component: object): void {
  const memo = component as { type: (props: object) => ReactNode };
  const { type } = memo;
  memo.type = (props) => {
    draws++;
    return type(props);
  };
}

async function receive(): Promise<void> {
  for (let index = 0; index < MESSAGES; index++) {
    const ts = Date.now();
    const id = `m${++count}`;
    useSession.getState().addMessage({ id, from: OLYA, to: ME, body: id, ts, mine: false });
    await new Promise((resolve) => setTimeout(resolve, 1000 / MESSAGES));
  }
}
