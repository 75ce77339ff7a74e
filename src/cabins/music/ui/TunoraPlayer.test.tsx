/*
 * Runs the whole cabin view in a browser against a partial Tunora object and a store filled by
 * hand. Before each test the object is put in place of the manager's music, the family is made and
 * a talk begun; show() then sets the store and draws. Presses are checked by the calls that reach
 * the mocks. Since those change no state, a test that needs a new state has to show it itself.
 */
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { liveRoom } from '../../../chats/live-rooms';
import { PromptHost } from '../../../kit/PromptDialog';
import { steadyNow } from '../../lead/clock';
import { musicRoomManager } from '../../session/manager';
import { CabinView } from '../../ui/CabinView';
import { LIVING_ROOM, leaveAll, makeFamily, talk } from '../../ui/family.fixture';
import type { MusicState, MusicTrack } from '../state';
import { NO_MUSIC, useMusic } from '../store';
import { timelineAt } from '../timeline';
import type { Tunora } from '../tunora';

const SONG: MusicTrack = {
  ...{ id: 'a', url: 'https://files.household.test/a.mp3', title: 'Кораблик', artist: 'Соседи' },
  ...{ durationMs: 200_000, by: 'papa·aaa2' },
};
const LINK = 'https://music.yandex.ru/track/1';

let root: Root;
/**
 * Holds only some members of Tunora, which is why it is cast where it is handed out. The lookups
 * answer from the fixture's room, and the commands merely record their calls.
 */
const music = {
  room: LIVING_ROOM,
  bringerOf: ({ by }: MusicTrack) => by,
  personOf: (nick: string) => liveRoom(LIVING_ROOM).occupants.get(nick) ?? null,
  readHead: () => {
    const { state } = useMusic.getState();
    // With no state in the store the head is reckoned for an empty queue, so readers still get an
    // answer.
    return timelineAt(state ?? playing([]), steadyNow());
  },
  ...{ addFromUrl: vi.fn(), propose: vi.fn(), play: vi.fn(), pause: vi.fn(), seek: vi.fn() },
  dismissUpload: vi.fn(),
};

function playing(queue: readonly MusicTrack[], begunMs = 0): MusicState {
  // The start is set back by begunMs: 62000 puts the song 1:02 in, while -2400 lets it begin 2.4 s
  // from now. The last track is the present one, and an empty queue gives cur -1, which means
  // none.
  const head = { t0: steadyNow() - begunMs, cur: queue.length - 1, pos: 0, paused: false };
  return { rev: 1, dj: 'papa·aaa2', ...head, queue, wishes: [] };
}

beforeEach(async () => {
  await page.viewport(1200, 800);
  vi.spyOn(musicRoomManager, 'music', 'get').mockReturnValue(music as unknown as Tunora);
  makeFamily();
  talk();
  const box = document.body.appendChild(document.createElement('div'));
  box.style.height = '780px';
  root = createRoot(box);
});

afterEach(() => {
  root.unmount();
  // The store outlives the React root, so it has to be emptied by hand for the next test.
  useMusic.setState(NO_MUSIC);
  leaveAll();
  // The mocks are made once for all tests. With old calls left in, a check such as
  // toHaveBeenCalledOnce would count those of earlier tests.
  vi.clearAllMocks();
  document.body.replaceChildren();
});

function show(view: Partial<typeof NO_MUSIC>): void {
  // Starting from NO_MUSIC clears what an earlier show() has set, so show({}) also ends the asking
  // of the call before it.
  useMusic.setState({ ...NO_MUSIC, ...view });
  // Flushed at once, so that the checks that read the page without waiting find it already drawn.
  flushSync(() =>
    root.render(
      <>
        <CabinView room={LIVING_ROOM} panel="tunora" onPanel={() => {}} onBack={() => {}} />
        <PromptHost />
      </>,
    ),
  );
}

const button = (name: string | RegExp) => page.getByRole('button', { name });

it('offers to lead where nobody does, and lets everybody steer where somebody does', async () => {
  show({ isAsking: true });
  await expect.element(page.getByText('Узнаём, что здесь играет…')).toBeVisible();
  await expect.element(button('Включить Tunora')).toBeDisabled();
  show({});
  await expect.element(button('Включить Tunora')).toBeVisible();
  // Without a leader the claim button takes the place of the player buttons altogether.
  expect(button('Играть').elements()).toEqual([]);
  show({ state: playing([SONG], 5000), isLed: true });
  await expect.element(page.getByText('Tunora ведёт Папа.')).toBeVisible();
  await button('Пауза').click();
  expect(music.pause).toHaveBeenCalledOnce();
});

it('goes on with the song while nothing is told, and jumps once when the slider is let go', async () => {
  show({ state: playing([SONG], 62_000), isLed: true, song: { at: 'loaded', cover: null } });
  const slider = page.getByRole('slider', { name: 'Позиция' });
  await expect.element(slider).toHaveAttribute('aria-valuetext', '1:02');
  // No new state is given between these two checks, so the step from 1:02 to 1:03 can only come
  // from the running clock.
  await expect.element(slider).toHaveAttribute('aria-valuetext', '1:03');
  const input = slider.element() as HTMLInputElement;
  // React puts its own value property on the input to track changes. Setting through the prototype
  // goes round that, so React sees a new value when the event arrives and calls the handler.
  const set = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set;
  // Three input events without a change event act as a drag that is still going on.
  for (const value of ['90000', '100000', '120000']) {
    set?.call(input, value);
    input.dispatchEvent(new Event('input', { bubbles: true }));
  }
  expect(music.seek).not.toHaveBeenCalled();
  // The native change event is the letting go. Only the last value may be sent, hence the single
  // call with 120000.
  input.dispatchEvent(new Event('change', { bubbles: true }));
  await expect.poll(() => music.seek.mock.calls).toEqual([[120_000]]);
  // The mock moves nothing, so 2:00 is the position the slider holds on to while it waits for an
  // answer.
  await expect.element(slider).toHaveAttribute('aria-valuetext', '2:00');
});

// Parts of a second count as a whole one: 2400 ms shows 3 and 300 ms shows 1. At 9000 ms the start
// is still too far off for any text.
it.each([
  [2400, 'Открываем у всех через 3'],
  [300, 'Открываем у всех через 1'],
  [9000, ''],
])('counts down to a song of the music service: %s ms', async (aheadMs, text) => {
  // The link field makes it a song to be opened outside, and it has no known length.
  const link = { ...SONG, url: LINK, link: LINK, durationMs: 0 };
  // The negative sign puts the start into the future.
  show({ state: playing([link], -aheadMs), isLed: true, isLeader: true });
  await expect.element(button('Открыть в Яндекс Музыке')).toBeVisible();
  // A missing countdown reads as an empty string, which is what the last row expects.
  expect(page.getByText(/^Открываем у всех/).elements()[0]?.textContent ?? '').toBe(text);
});

// The leader's mp3 address is added directly, whatever the case of its ending and with a query
// behind it. A link to the music service becomes a proposal even for the leader, as does whatever
// another person enters. An address without a scheme reaches neither method, which the null stands
// for.
it.each([
  [true, 'https://files.test/a.MP3?x=1', 'addFromUrl', ['https://files.test/a.MP3?x=1']],
  [true, LINK, 'propose', [LINK, 'Песня из Яндекс Музыки']],
  [false, 'https://files.test/a.mp3', 'propose', Array(2).fill('https://files.test/a.mp3')],
  [false, 'files.test/a.mp3', null, []],
] as const)('takes a link: by the leader %s, %s', async (isLeader, link, method, args) => {
  show({ state: playing([]), isLed: true, isLeader });
  await button(isLeader ? 'Трек по ссылке' : 'Предложить трек').click();
  await page.getByRole('textbox').fill(link);
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /Добавить|Предложить/ })
    .click();
  if (method) await expect.poll(() => music[method].mock.calls).toEqual([args]);
  else await expect.element(page.getByText('Нужна ссылка, начинающаяся с http')).toBeVisible();
  const { addFromUrl, propose } = music;
  // The sum also catches a call to the other method, which the check of the expected one would
  // miss.
  expect(addFromUrl.mock.calls.length + propose.mock.calls.length).toBe(method ? 1 : 0);
});

it('says what becomes of an upload, however long its name is, until the user has read it', async () => {
  const upload = {
    id: 'u',
    name: `${'Очень длинное имя '.repeat(20)}.mp3`,
    phase: 'done',
  } as const;
  // The later keys win over the spread ones, so this copy keeps the long name but has failed.
  const failed = { ...upload, id: 'f', phase: 'error', error: 'Файл больше 100 МБ' } as const;
  show({ state: playing([]), isLed: true, uploads: [upload, failed] });
  const list = page.getByRole('list', { name: 'Добавляем' }).element();
  // A name that pushed the list wider than its box would make scrollWidth the larger of the two.
  expect(list.scrollWidth).toBe(list.clientWidth);
  await button(/^Убрать из списка/).click();
  // The id must be that of the failed upload, not of the finished one beside it.
  expect(music.dismissUpload).toHaveBeenCalledWith('f');
});

it('opens no wish that could run something here', async () => {
  const wish = { id: 'w', title: 'Злая', by: 'olya·aaa3', ts: 0 };
  // The address carries a script instead of a page. The title must still be shown, but as plain
  // text with no link around it.
  const wishes = [{ ...wish, url: 'javascript:alert(1)' }];
  show({ state: { ...playing([]), wishes }, isLed: true });
  await expect.element(page.getByText('Злая')).toBeVisible();
  expect(page.getByRole('link').elements()).toEqual([]);
});

it('says where the link of a wish leads, and who has brought a song, whatever they are called', async () => {
  const fake = { id: 'w', title: 'https://bank.test/pay', by: 'papa·aaa2', ts: 0 };
  // Title and path both name bank.test, yet the host is other.test, and that is what must stand
  // beside the proposer's name.
  const wishes = [{ ...fake, url: 'https://other.test/bank.test' }];
  // An artist called like a person: the bringer's name has to follow, or the singer would pass for
  // the one who brought the song.
  const song = { ...SONG, artist: 'Мама' };
  show({ state: { ...playing([song]), wishes }, isLed: true });
  await expect.element(page.getByText('other.test · Папа')).toBeVisible();
  await expect.element(page.getByText('Мама · Папа')).toBeVisible();
  // Where nobody has said so, the singer's name must not stand alone.
  const bringerOf = vi.spyOn(music, 'bringerOf').mockReturnValue('');
  // The new state draws the row again with the changed answer. An empty name reads as somebody
  // unknown, not as the user.
  show({ state: playing([song]), isLed: true });
  await expect.element(page.getByText('Мама · кто-то')).toBeVisible();
  bringerOf.mockRestore();
});
