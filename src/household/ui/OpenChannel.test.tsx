/*
 * Goes through an open cabin the way its users do: the queue and karaoke, the film, talking,
 * screens and pointers, people, chat, votes, passwords and leaving. Each test sets the store with
 * spendEvening, passing just what should differ from the usual evening, and then draws the screen
 * with show. Actions go through the page, and results are read from the page, the store or both.
 * The last test draws only the bar that is shown elsewhere.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import * as absent from '../absent';
import { makeSound, rooms } from '../cabin.fixture';
import { DONE } from '../result';
import { roomsStore } from '../store';
import { show, showPictures, spendEvening } from './evening.fixture';
import { InRoomBar } from './InRoomBar';

// Real functions stay in place but can be watched and replaced, as persistRooms is further down.
vi.mock('../absent', { spy: true });

const button = (name: string | RegExp) => page.getByRole('button', { name });
const region = (name: string) => page.getByRole('region', { name });
/**
 * A locator looks the element up at each use, so one constant serves alerts that come and go.
 */
const alert = page.getByRole('alert');

it('plays what the user brings, sets its words, and lets all guess it', async () => {
  // The store's initial playback stands for a player that has nothing loaded yet.
  const { playback } = roomsStore.getInitialState();
  spendEvening({ playback, queue: [], available: [], sleep: null });
  show();
  await expect.element(region('Очередь пуста')).toHaveTextContent('Орванты нет. Возьмите знак');
  await button('Стать орвантой').click();
  // There is nothing to guess while the queue is empty.
  await expect.element(button('Угадай мелодию')).toBeDisabled();
  await userEvent.upload(page.getByLabelText('Файл для очереди'), await makeSound(20, 'море.wav'));
  await expect.element(alert).toHaveTextContent('«море.wav» в очереди.');
  // Paused, the position stays put, so the words can be checked before and after the slider moves.
  await button('Пауза').click();
  // The line is stamped at ten seconds. The track still stands before it, so the note sign comes
  // first; 12000 on the slider then lies past the stamp.
  const words = new File(['[00:10.00] Волна'], 'море.lrc');
  await userEvent.upload(page.getByLabelText('Файл текста LRC'), words);
  await expect.element(region('Караоке')).toHaveTextContent('♪Волна');
  await page.getByRole('slider', { name: 'Позиция трека' }).fill('12000');
  await expect.element(region('Караоке')).toHaveTextContent('Волна');
  await button('После трека').click();
  await expect.element(button('Выключить таймер')).toBeVisible();

  await button('Угадай мелодию').click();
  await expect.element(region('Что это за трек?')).toHaveTextContent('Очередь скрыта');
  // Neither the file's name nor its words may give the answer away.
  expect(region('Что это за трек?').element().textContent).not.toMatch(/море|Волна/);
  await expect.element(page.getByText('Слушайте и жмите')).toBeVisible();
  await button('Знаю!').click();
  await expect.element(button('Знаю!')).toBeDisabled();
  // Without the sign the user no longer steers the player: the slider is disabled, and the buttons
  // to play, pause and remove are gone.
  await button('Снять знак').click();
  await expect.element(page.getByRole('slider', { name: 'Позиция трека' })).toBeDisabled();
  expect(button(/^(Играть|Убрать|Пауза)/).elements()).toEqual([]);
});

it('shows the film once sound is allowed', async () => {
  spendEvening({ available: ['film'], playback: { ...rooms().playback, trackId: 'film' } });
  show();
  await button('Включить звук').click();
  const film = region('Фильм: Дача, лето.mp4');
  // The video is put into its section by a ref and not drawn as markup, so the test waits until it
  // is there and visible.
  await vi.waitFor(() => expect(film.element().querySelector('video')).toBeVisible());
});

it('talks as long as the button is held, by key or by hand', async () => {
  const stream = new MediaStream();
  spendEvening();
  // A ready capture with an empty stream stands in for the microphone, so no device is needed.
  absent.captures.microphone = { kind: 'microphone', stream, stop() {} };
  show();
  // The element is taken once, because its name changes while talking and a lookup by the old name
  // would then fail.
  const talk = button('Зажмите, чтобы говорить').element() as HTMLElement;
  const isTalking = (text: string) => expect.element(button(text)).toBeVisible();
  const key = (type: string, repeat = false) =>
    talk.dispatchEvent(new KeyboardEvent(type, { code: 'Space', repeat, bubbles: true }));
  const point = (type: string) => talk.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  key('keydown');
  await isTalking('Говорите…');
  key('keyup');
  await isTalking('Зажмите, чтобы говорить');
  key('keydown', true);
  point('pointerdown');
  await isTalking('Говорите…');
  // React derives its pointerleave from the native pointerout, so this stands for a pointer that
  // slides off the button while it is held.
  point('pointerout');
  await isTalking('Зажмите, чтобы говорить');
  // With an open microphone the button becomes a switch: one click turns it on, another off, and
  // nothing is held.
  await page.getByRole('switch', { name: 'Открытый микрофон вместо рации' }).click();
  await button('Включить микрофон').click();
  await button('Выключить микрофон').click();
  expect(rooms().mic).toBe('off');
});

it('takes a refusal back once the user has gone on', async () => {
  spendEvening({ deafened: true });
  show();
  // Each round brings the refusal up again before trying another way to make it go.
  for (const next of ['Наушники выкл.', 'Показать экран']) {
    await button('Зажмите, чтобы говорить').click();
    await expect.element(alert).toBeVisible();
    await button(next).click();
    await expect.element(alert).not.toBeInTheDocument();
  }
  await userEvent.keyboard('{Escape}');
  await button('Зажмите, чтобы говорить').click();
  await expect.element(alert).toBeVisible();
  await button('Выйти из каюты').click();
  await expect.element(alert).not.toBeInTheDocument();
});

it('watches a screen, and points only at its picture', async () => {
  spendEvening();
  showPictures({ watching: false });
  show();
  const stage = region('Камеры и экраны');
  // Reads the labels anew at every call, in document order, so that both order and number can be
  // compared after each step.
  const tiles = () =>
    stage
      .getByRole('listitem')
      .elements()
      .map((tile) => tile.ariaLabel);
  expect(tiles()).toEqual([
    ...['Мама: камера', 'Папа: камера', 'Оля: экран'],
    ...['Бабушка Александра Константиновна: без видео', 'Оля: без видео'],
  ]);
  await stage.getByRole('button', { name: 'Смотреть' }).click();
  expect(rooms().watching).toEqual(['olya']);
  // Watching a screen moves its tile to the front; before that it came after the cameras.
  expect(tiles()[0]).toBe('Оля: экран');
  showPictures();
  await page.getByRole('switch', { name: 'Только с видео' }).click();
  // Of the five tiles the two without video are left out.
  expect(tiles()).toHaveLength(3);
  await page.getByRole('slider', { name: 'Звук трансляции: Оля' }).fill('150');
  expect(rooms().screenVolume).toEqual({ olya: 150 });

  await stage.getByRole('button', { name: 'Указка', exact: true }).click();
  const picture = stage.getByRole('button', { name: /^Указка: / });
  // Until the video knows its own size, the place of the picture within its box can't be worked
  // out, so clicks have to wait.
  await vi.waitFor(() =>
    expect(document.querySelector('.screen video')).toHaveProperty('videoWidth', 500),
  );
  const { left, width, height } = picture.element().getBoundingClientRect();
  // This point near the left edge lies beside the picture, in the empty strip of the box, so no
  // pointer may appear. The middle, clicked next, lies on the picture.
  await picture.click({ position: { x: 20, y: height / 2 } });
  expect(rooms().pointers).toEqual([]);
  await picture.click({ position: { x: width / 2, y: height / 2 } });
  expect(rooms().pointers).toMatchObject([{ owner: 'olya' }]);
  const mark = picture.getByText('Мама (вы)').element().getBoundingClientRect();
  // A precision of -1 allows a difference of less than 5 pixels.
  expect(mark.left).toBeCloseTo(left + width / 2, -1);
});

it('knows somebody by a name of its own, and calls them by theirs', async () => {
  spendEvening({ deviceId: 'here' });
  show();
  await button(/^Бабушка/).click();
  const menu = page.getByRole('group', { name: /^Настройки: / });
  await menu.getByRole('slider').fill('150');
  await menu.getByText('Заметка и никнейм').click();
  await menu.getByLabelText('Никнейм').fill('Ба');
  await menu.getByRole('button', { name: 'Сохранить' }).click();
  // The nickname comes first and the person's own name stays beside it. The mention below uses the
  // own name, which is the one others know.
  await expect.element(button(/^Ба Бабушка .*громкость 150%/)).toBeVisible();
  await menu.getByRole('button', { name: 'Упомянуть' }).click();
  const field = page.getByLabelText('Сообщение в каюту');
  await expect.element(field).toHaveFocus();
  await expect.element(field).toHaveValue('@Бабушка Александра Константиновна ');

  await menu.getByRole('button', { name: 'Убрать из каюты' }).click();
  await expect.element(alert).toHaveTextContent('Ба убран из каюты на 5 минут.');
  // Once the person is an owner, the user may no longer remove them, and the button goes.
  await menu.getByLabelText('Роль в семье').selectOptions('Владелец');
  await expect
    .element(menu.getByRole('button', { name: 'Убрать из каюты' }))
    .not.toBeInTheDocument();
});

it('writes and answers', async () => {
  spendEvening();
  show();
  const chat = region('Чат каюты');
  await chat.getByRole('button', { name: 'Ответить' }).first().click();
  // Shift with Enter breaks the line, Enter alone sends.
  await userEvent.keyboard('Ставлю{Shift>}{Enter}{/Shift}море{Enter}');
  const last = chat.getByRole('listitem').last();
  // Matching text folds white space, so the break shows up as a space here, while the store on the
  // next line keeps it.
  await expect.element(last).toHaveTextContent(/^Мама \(вы\).*Папа: @Мама, ставь!Ставлю море$/);
  expect(rooms().chat.at(-1)).toMatchObject({ text: 'Ставлю\nморе', replyTo: 'm1' });
  await expect.element(chat.getByLabelText('Сообщение в каюту')).toHaveValue('');
});

it('proposes, votes, locks the cabin and leaves it', async () => {
  vi.mocked(absent.persistRooms).mockResolvedValue(DONE);
  spendEvening();
  show();
  const link = page.getByLabelText('Ссылка «Поделиться»');
  // A well-formed address isn't enough: this one is refused, while the next, from a known service,
  // is taken and the field empties.
  await link.fill('https://household.test/');
  await button('Предложить').click();
  await expect.element(alert).toHaveTextContent('Это не ссылка');
  await link.fill('https://www.twitch.tv/garden');
  await button('Предложить').click();
  await expect.element(link).toHaveValue('');
  await button('Голос за: Трансляция от Мама (вы)').click();
  await button('Голос за: Видео от Папа').click();
  // The user's vote makes two, so this proposal had one before. That puts it at the head of the
  // list, ahead of the one with a single vote.
  await expect.element(button('Убрать голос: Видео от Папа')).toHaveTextContent('+2');
  const ranked = region('Предложить по ссылке').getByRole('listitem');
  await expect.element(ranked.first()).toHaveTextContent('Видео · abcdefghijk');

  await region('Пароль каюты').getByText('Сутки').click();
  await page.getByLabelText('Новый пароль').fill('ёлка');
  await button('Поставить').click();
  await expect.element(alert).toHaveTextContent('Пароль поставлен на сутки.');
  await button('Снять пароль').click();
  await expect.element(page.getByLabelText('Новый пароль')).toHaveValue('');

  // Seven quick presses leave six reactions: the seventh is refused with a message and isn't
  // stored.
  for (let press = 0; press < 7; press++) await button('Огонь').click();
  await expect.element(alert).toHaveTextContent('Не так часто');
  expect(rooms().reactions).toHaveLength(6);
  await button('Выйти из каюты').click();
  await expect.element(page.getByText('Выберите каюту')).toBeVisible();
});

it('shows a cabin as open again once its password has ended', async () => {
  // Only the date and intervals are faked. Timeouts stay real, because the waiting assertions need
  // them to try again.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  // Registered right away, so real timers return even if the test fails midway.
  onTestFinished(() => void vi.useRealTimers());
  spendEvening({ passwords: { music: { expiresAt: Date.now() + 3_600_000, setBy: 'Папа' } } });
  show();
  await expect.element(button('Снять пароль')).toBeVisible();
  const lock = page.getByRole('img', { name: 'Каюта под паролем' });
  expect(lock.elements()).toHaveLength(1);
  // Setting the clock fires no timers. Advancing by 5000 afterwards lets the intervals run and
  // notice that the hour is over.
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(5000);
  await expect.element(page.getByLabelText('Новый пароль')).toBeVisible();
  expect(lock.elements()).toEqual([]);
});

it('tells of the cabin elsewhere', async () => {
  spendEvening({ mic: 'talking' });
  const open = vi.fn();
  show(<InRoomBar open={open} />);
  // Four participants including the user give «ещё 3», and each state that holds adds its own
  // part, in a fixed order.
  await expect
    .element(page.getByRole('status'))
    .toHaveTextContent('Вы в каюте «Музыка вместе» · ещё 3 · вы в эфире · играет музыка');
  await button('Открыть').click();
  expect(open).toHaveBeenCalledOnce();
  await button('Выйти').click();
  // Leaving sets channelId to null; the bar then finds no channel and draws nothing.
  expect(rooms().channelId).toBeNull();
  await expect.element(page.getByRole('status')).not.toBeInTheDocument();
});
