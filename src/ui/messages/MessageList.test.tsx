import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useReadingPlace } from '../../chats/reading-place';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { loadOlderMam } from '../../messaging/archive/chat-pages';
import { openChat, useChatView } from '../parts/chat-view';
import {
  drawAgain,
  drawChat,
  fillChat,
  ME,
  makeMessage,
  makeMessages,
  nextFrame,
  PEER,
  preparePage,
} from './household.fixture';

vi.mock('../../messaging/archive/chat-pages', { spy: true });

let stop = () => {};

const session = () => useSession.getState();
const box = () => page.getByRole('log').element() as HTMLElement;
const row = (number: number) => document.getElementById(rowId(number));
const rowId = (number: number) =>
  `msg-${number % 3 === 0 ? 'me' : 'boris_household_test'}_m${number}`;
const numberOf = (id: string) => Number(id.split('_m')[1]);
const distanceToEnd = () => box().scrollHeight - box().clientHeight - box().scrollTop;

beforeAll(preparePage);
afterEach(() => {
  stop();
  vi.mocked(loadOlderMam).mockReset();
});

function middleOf(element: HTMLElement | null): number {
  const { top = 0, bottom = 0 } = element?.getBoundingClientRect() ?? {};
  return (top + bottom) / 2;
}

/** Where the rows in view stand, by element id. */
function placesInView(): Map<string, number> {
  const { top, bottom } = box().getBoundingClientRect();
  const places = [...box().querySelectorAll('.msg')].map((element) => {
    const rect = element.getBoundingClientRect();
    return { id: element.id, ...rect.toJSON() };
  });
  return new Map(
    places
      .filter((place) => place.bottom > top && place.top < bottom)
      .map(({ id, top }) => [id, top]),
  );
}

/** How far the rows moved that were in view both times; they have to move as one. */
function movement(before: Map<string, number>, after: Map<string, number>): number {
  const moved = [...before].flatMap(([id, top]) => {
    const now = after.get(id);
    return now === undefined ? [] : now - top;
  });
  expect(moved.length).toBeGreaterThan(0);
  expect(Math.max(...moved) - Math.min(...moved)).toBeLessThanOrEqual(1);
  return moved[0] ?? Number.NaN;
}

function wheel(y: number): Promise<void> {
  return scrolled(() => userEvent.wheel(page.getByRole('log'), { delta: { y } }));
}

/** Resolves when the list has moved and has stood still for a while. */
async function scrolled(start: () => Promise<void>): Promise<void> {
  let movedAt = Number.POSITIVE_INFINITY;
  const noteMovement = () => {
    movedAt = performance.now();
  };
  box().addEventListener('scroll', noteMovement);
  await start();
  while (performance.now() - movedAt < 200 || movedAt === Number.POSITIVE_INFINITY) {
    await nextFrame();
  }
  box().removeEventListener('scroll', noteMovement);
}

it('loads an older page without moving what is being read', async () => {
  fillChat(makeMessages(300, 300));
  let deliver = () => {};
  let pages = 0;
  vi.mocked(loadOlderMam).mockImplementation(async (jid) => {
    pages++;
    session().setMamLoading(jid, true);
    await new Promise<void>((resolve) => {
      deliver = resolve;
    });
    session().prependMessages(jid, makeMessages(250, 50));
    session().setMamLoading(jid, false);
    return true;
  });
  stop = drawChat();
  await expect.poll(distanceToEnd).toBeLessThan(1);

  // Up to the oldest message, at last against the end of the way.
  while (pages === 0) await wheel(-3000);
  const before = placesInView();
  expect(before.has(rowId(300))).toBe(true);
  deliver();
  await expect.poll(() => row(299)).not.toBeNull();
  for (let frame = 0; frame < 5; frame++) {
    expect(Math.abs(movement(before, placesInView()))).toBeLessThanOrEqual(1);
    await nextFrame();
  }
  expect(pages).toBe(1);
});

it('scrolls through a long chat without a gap or a jump, by wheel and by keys', async () => {
  fillChat(makeMessages(0, 1500), { mamComplete: true });
  stop = drawChat();
  await expect.poll(distanceToEnd).toBeLessThan(1);
  // The browser animates the way of a key, and whatever is drawn on that way must not change it.
  const pageUp = () => {
    box().focus();
    return userEvent.keyboard('{PageUp}');
  };
  const ways = [
    ...Array(8).fill([() => wheel(-450), 450]),
    ...Array(8).fill([() => scrolled(pageUp), Math.round(box().clientHeight * 0.875)]),
    ...Array(6).fill([() => wheel(450), -450]),
  ] as [() => Promise<void>, number][];
  for (const [go, expected] of ways) {
    const before = placesInView();
    await go();
    const after = placesInView();
    expect(Math.abs(movement(before, after) - expected)).toBeLessThanOrEqual(1);
    expect(Math.min(...after.values())).toBeLessThan(box().getBoundingClientRect().top + 60);
  }
  expect(box().querySelectorAll('.msg').length).toBeLessThan(200);

  // As by the scrollbar, to where nothing has been drawn yet.
  await scrolled(async () => {
    box().scrollTop = box().scrollHeight / 3;
  });
  expect([...placesInView().keys()].map(numberOf)[0]).toBeGreaterThan(400);
  expect([...placesInView().keys()].map(numberOf)[0]).toBeLessThan(600);
});

it('stays with the newest message, and with nothing else once the reader has scrolled up', async () => {
  fillChat(makeMessages(0, 300));
  stop = drawChat();
  await expect.poll(distanceToEnd).toBeLessThan(1);
  session().addMessage(makeMessage(301));
  await expect.poll(() => row(301)).not.toBeNull();
  await nextFrame();
  expect(distanceToEnd()).toBeLessThan(1);
  // What grows late, as a picture does, pushes nothing out of view.
  (row(298) as HTMLElement).style.minHeight = '400px';
  await nextFrame();
  expect(distanceToEnd()).toBeLessThan(1);

  await wheel(-900);
  const before = placesInView();
  for (const number of [302, 304, 305]) session().addMessage(makeMessage(number));
  session().setMessageReactions(PEER, 'm298', PEER, ['🔥']);
  const above = document.querySelector('.msg') as HTMLElement;
  above.style.minHeight = '300px';
  await expect.poll(() => row(305)).not.toBeNull();
  await nextFrame();
  expect(movement(before, placesInView())).toBe(0);

  session().addMessage(makeMessage(306));
  await expect.poll(distanceToEnd).toBeLessThan(1);
  expect(placesInView().has(rowId(306))).toBe(true);
});

it('stays with the newest message while a phone is turned', async () => {
  fillChat(makeMessages(0, 60));
  stop = drawChat();
  const { style } = box().closest('.chat-pane') as HTMLElement;
  Object.assign(style, { width: '340px', height: '640px' });
  await expect.poll(distanceToEnd).toBeLessThan(1);
  await nextFrame();
  // The system turns the page in several steps, so the list is still moving from the one before.
  box().scrollTop -= 2;
  Object.assign(style, { width: '840px', height: '390px' });
  await nextFrame();
  await nextFrame();
  expect(distanceToEnd()).toBeLessThan(1);
});

it('opens at the first unread message', async () => {
  fillChat(makeMessages(0, 1000), { unread: 40 });
  stop = drawChat();
  await expect.element(page.getByRole('separator', { name: 'Непрочитанные' })).toBeInTheDocument();
  // Two of three messages are from the other side: forty of them begin with this one.
  const first = row(940) as HTMLElement;
  const edge = box().getBoundingClientRect().top;
  await expect.poll(() => Math.round(first.getBoundingClientRect().top - edge)).toBe(8);
  const line = first.previousElementSibling;
  expect(line?.textContent).toBe('Непрочитанные');
  const { top = 0, bottom = 0 } = line?.getBoundingClientRect() ?? {};
  expect(top).toBeGreaterThanOrEqual(edge);
  expect(bottom).toBeLessThan(first.querySelector('.msg-bubble')?.getBoundingClientRect().top ?? 0);
  session().addMessage(makeMessage(1001));
  await nextFrame();
  expect(Math.round(first.getBoundingClientRect().top - edge)).toBe(8);

  await page.getByRole('button', { name: 'В конец диалога' }).click();
  await expect.poll(distanceToEnd).toBeLessThan(1);
  expect(placesInView().has(rowId(1001))).toBe(true);

  // A notification's click opens what is open; the way back from another screen begins afresh.
  session().addMessage(makeMessage(1002, { mine: false }));
  openChat(PEER);
  stop();
  stop = drawAgain();
  await expect.poll(distanceToEnd).toBeLessThan(1);
  expect(page.getByRole('separator', { name: 'Непрочитанные' }).query()).toBeNull();
});

it('says where a server has dropped messages, until another device has brought them', async () => {
  const messages = [1, 2, 9, 10].map((day) => makeMessage(day, { ts: day * 24 * 3_600_000 }));
  fillChat(messages);
  const gap = { from: messages[1]?.ts, until: messages[2]?.ts };
  localStorage.setItem(`orvanta.gap.v1:${ME}`, JSON.stringify(gap));
  stop = drawChat();
  const line = page.getByText('Здесь может не хватать сообщений');
  await expect.element(line).toBeVisible();
  expect(line.element().nextElementSibling?.nextElementSibling).toBe(row(9));
  session().addMessage(makeMessage(5, { ts: 5 * 24 * 3_600_000 }));
  await expect.element(line).not.toBeInTheDocument();
});

it('stays with the newest message once a short chat has grown out of view', async () => {
  fillChat([makeMessage(1)], { unread: 1 });
  stop = drawChat();
  await expect.element(page.getByRole('separator', { name: 'Непрочитанные' })).toBeInTheDocument();
  for (let number = 2; number < 40; number++) {
    session().addMessage(makeMessage(number, { mine: false }));
    await nextFrame();
  }
  expect(box().scrollTop).toBeGreaterThan(0);
  expect(distanceToEnd()).toBeLessThan(1);
});

it('counts what arrives while older messages are read, until its reader comes to the end', async () => {
  fillChat(makeMessages(0, 100));
  stop = drawChat();
  await expect.poll(distanceToEnd).toBeLessThan(1);
  const seesNewest = () => useReadingPlace.getState().seesNewest;
  expect(seesNewest()).toBe(true);
  await wheel(-900);
  await expect.poll(seesNewest).toBe(false);
  session().addMessage(makeMessage(100, { mine: false }));
  await page.getByRole('button', { name: 'В конец диалога, непрочитанных: 1' }).click();
  await expect.poll(seesNewest).toBe(true);
});

it('keeps the keys when the row that has the focus is drawn no longer', async () => {
  fillChat(makeMessages(0, 1500), { mamComplete: true });
  stop = drawChat();
  await expect.poll(distanceToEnd).toBeLessThan(1);
  const composer = page.getByRole('textbox', { name: 'Сообщение' });
  await expect.element(composer).toHaveFocus();
  box().focus();
  await userEvent.keyboard('{ArrowUp}{ArrowUp}');
  expect(document.activeElement?.id).toBe(rowId(1498));
  await scrolled(() => userEvent.keyboard('{Home}'));
  expect(placesInView().has(rowId(0))).toBe(true);
  await userEvent.keyboard('{End}');
  await expect.poll(distanceToEnd).toBeLessThan(1);
  expect(placesInView().has(rowId(1499))).toBe(true);
  await userEvent.keyboard('{Escape}');
  await expect.element(composer).toHaveFocus();
});

it('leads from an answer to the message that it answers, however far that is', async () => {
  const answer = makeMessage(1001, { replyToId: 'm20', replyToFrom: PEER, body: 'Да!' });
  fillChat([...makeMessages(0, 1000), answer]);
  stop = drawChat();
  const quote = page.getByRole('button', { name: 'Боря' });
  await expect.element(quote).toHaveTextContent(makeMessage(20).body.slice(0, 100));
  await quote.click();
  await expect.poll(() => row(20)?.matches('.msg-flash')).toBe(true);
  await expect.poll(() => Math.abs(middleOf(row(20)) - middleOf(box()))).toBeLessThanOrEqual(1);
});

it('stays at the hit of a search while older messages with hits of their own come', async () => {
  fillChat(makeMessages(300, 100));
  let oldest = 300;
  vi.mocked(loadOlderMam).mockImplementation(async (jid) => {
    oldest -= 50;
    session().prependMessages(jid, makeMessages(oldest, 50));
    return oldest > 0;
  });
  stop = drawChat();
  await expect.poll(distanceToEnd).toBeLessThan(1);
  useChatView.getState().openSearch();
  const activeHit = () => numberOf(document.querySelector('.msg-search-active')?.id ?? '');
  await page.getByPlaceholder('Поиск в этом чате…').fill('о');
  await expect.poll(activeHit).toBe(399);
  // Behind the newest hit follows the oldest.
  await userEvent.keyboard('{Enter}');
  await expect.poll(activeHit).toBeLessThan(310);
  await expect.poll(() => placesInView().has(rowId(activeHit()))).toBe(true);
  const first = activeHit();
  await wheel(-200);
  expect(oldest).toBe(250);
  expect(activeHit()).toBe(first);
  expect(placesInView().has(rowId(first))).toBe(true);
  await page.getByPlaceholder('Поиск в этом чате…').click();
  await userEvent.keyboard('{Enter}');
  await expect.poll(activeHit).toBeGreaterThan(first);
});

it('draws only the rows again that have changed', async () => {
  const drawn: string[] = [];
  const watched = makeMessages(0, 300).map((message) =>
    // Every drawing of a row asks what kind of line it is.
    Object.defineProperty(message, 'callEvent', {
      enumerable: false,
      get: () => void drawn.push(message.id),
    }),
  );
  fillChat(watched);
  stop = drawChat();
  await expect.poll(() => row(298)).not.toBeNull();
  await nextFrame();

  async function drawnBy(change: () => void): Promise<string[]> {
    drawn.length = 0;
    change();
    await nextFrame();
    await nextFrame();
    return [...new Set(drawn)];
  }
  const { setChatState, touchContact } = session();
  expect(await drawnBy(() => setChatState(PEER, 'composing'))).toEqual([]);
  expect(
    await drawnBy(() => touchContact(bareJid('olya@household.test'), 'Привет', Date.now())),
  ).toEqual([]);
  expect(await drawnBy(() => session().addMessage(makeMessage(301)))).toEqual([]);
  expect(await drawnBy(() => row(298)?.querySelector<HTMLElement>('.msg-text')?.click())).toEqual([
    'm298',
  ]);
});

it('lays out words without an end about as fast as others', async () => {
  const layoutMs = async (body: string) => {
    fillChat([makeMessage(1, { body })], { mamComplete: true });
    stop = drawChat();
    await nextFrame();
    const content = document.querySelector<HTMLElement>('.msg-body');
    // A busy machine may be slow at any of them, but not at all.
    const widths = Array.from({ length: 12 }, (_, turn) => 400 + turn * 10);
    const times = widths.map((width) => {
      const startedAt = performance.now();
      content?.style.setProperty('width', `${width}px`);
      content?.getBoundingClientRect();
      return performance.now() - startedAt;
    });
    stop();
    return Math.min(...times);
  };
  const usual = await layoutMs('привет всем '.repeat(10_000));
  const endless = 'я'.repeat(120_000);
  expect(await layoutMs(endless)).toBeLessThan(5 * usual);
  expect(await layoutMs(`https://a.test/${endless}`)).toBeLessThan(5 * usual);
});

it('draws many messages at once when they come faster than it can draw', async () => {
  fillChat(makeMessages(0, 30));
  stop = drawChat();
  let drawings = 0;
  const observer = new MutationObserver(() => drawings++);
  observer.observe(box(), { subtree: true, childList: true });
  // Each in a task of its own, as from the line.
  const line = new MessageChannel();
  line.port1.onmessage = ({ data }) => session().addMessage(makeMessage(data, { mine: false }));
  for (let number = 30; number < 230; number++) line.port2.postMessage(number);
  await expect.poll(() => document.getElementById('msg-boris_household_test_m229')).not.toBeNull();
  observer.disconnect();
  line.port1.close();
  expect(drawings).toBeLessThan(50);
});

it('leads by a card to whom the user knows by that address, whatever the sender calls them', async () => {
  const card = (name: string, address: string) => `📇 Контакт: ${name}\nxmpp:${address}`;
  fillChat([
    makeMessage(1, { body: card('Папа', PEER) }),
    makeMessage(2, { body: card('Печник', 'kolya@household.test') }),
    makeMessage(3, { body: card('Боря', 'new.number@evil.test') }),
  ]);
  stop = drawChat();
  for (const person of ['Боря', 'Печник', 'Боря · new.number@evil.test']) {
    const button = page.getByRole('button', { name: `${person} · открыть чат`, exact: true });
    await expect.element(button).toBeVisible();
  }
});
