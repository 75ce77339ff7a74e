/*
 * Runs the whole rooms screen in a real browser: layout at two window sizes, awkward ids, the
 * password dialog, and the life of a cabin from creation to removal. Each test but the first fills
 * the store with spendEvening before show draws the screen, then acts through accessible names and
 * checks both the page and the store. The two helpers at the end decide whether a control can
 * really be pressed.
 */
import { expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import * as absent from '../absent';
import { makePerson, openCabin, rooms } from '../cabin.fixture';
import { DONE, refusal } from '../result';
import { show, showPictures, spendEvening } from './evening.fixture';

// With spy the module keeps its real functions, while calls are recorded and single tests can
// replace an answer.
vi.mock('../absent', { spy: true });

const CONTROLS = ':is(button, input, select, textarea, summary):not([aria-hidden="true"])';

const button = (name: string | RegExp) => page.getByRole('button', { name });
const item = (name: string) => page.getByRole('menuitem', { name });

// The store isn't filled here, so the screen takes its inactive branch.
it('says only that nothing runs while nothing does', () => {
  show();
  expect(document.querySelector('h2')?.textContent).toBe('Dezad не запущен');
  expect(document.querySelectorAll('button, input, a')).toHaveLength(0);
});

it.each([
  [1280, 800],
  [390, 844],
])('shows all there is in a window of %i by %i, neither cut nor covered', async (width, height) => {
  // The window gets its size before anything is drawn, so the layout is measured at that size from
  // the start.
  await page.viewport(width, height);
  spendEvening({ notice: 'Таймер сна: музыка остановлена у всех.', persisted: false });
  showPictures();
  show();
  // Opens one person's settings and then the household menu, so that their controls are measured
  // too.
  await button(/^Папа/).click();
  await button(/^Семья Дом/).click();
  expect(findHidden()).toEqual([]);
  // These sections may share a name, and then opening one closes the others. That is why each is
  // checked right after it is opened and not all at the end.
  for (const details of document.querySelectorAll('details')) {
    details.open = true;
    expect(findHidden(details)).toEqual([]);
  }
  // Content that sticks out sideways would make scrollWidth larger than the window.
  expect(document.documentElement.scrollWidth).toBe(width);
});

it('draws others and what they bring under whatever ids these have', async () => {
  // Every plain object inherits a property of this name, so a careless lookup by id would find a
  // function where nothing has been stored.
  const id = 'constructor';
  spendEvening();
  const { queue, playback, proposals, selfId } = rooms();
  // One id serves the person, the device, the track and the proposals, so each lookup by id meets
  // the awkward name.
  openCabin(
    {
      queue: queue.slice(0, 1).map((track) => ({ ...track, id })),
      playback: { ...playback, trackId: id },
      proposals: proposals.map((proposal) => ({ ...proposal, id })),
    },
    [makePerson(id, { deviceId: id, name: 'Вера' })],
  );
  showPictures({ peerId: id });
  show();
  await button('Голос за: Видео от Папа').click();
  expect(rooms().votes).toEqual({ [id]: [selfId] });
  await button(/^Вера/).click();
  await page.getByRole('switch', { name: 'Заглушить' }).click();
  // The volume has to be the default 100 and not something read from the inherited property.
  expect(rooms().people[id]).toMatchObject({ volume: 100, muted: true });
  await expect.element(page.getByRole('slider', { name: /^Звук трансляции/ })).toHaveValue('100');
});

it('asks for the password of a cabin until it is right', async () => {
  // Answers are used up in order: the first call is refused, the second succeeds.
  vi.mocked(absent.joinChannel).mockResolvedValueOnce(refusal('Пароль не подошёл.'));
  vi.mocked(absent.joinChannel).mockResolvedValueOnce(DONE);
  spendEvening();
  show();
  await button(/^Голос Семья/).click();
  const dialog = page.getByRole('dialog', { name: 'Каюта под паролем' });
  const field = dialog.getByLabelText('Пароль');
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  // An empty password must not reach joinChannel; it would also use up the refusal meant for the
  // first real try.
  expect(absent.joinChannel).not.toHaveBeenCalled();
  await userEvent.keyboard('ёлка{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Пароль не подошёл.');
  // After a refusal the text stays, so the next press sends the same password without typing it
  // again.
  await expect.element(field).toHaveValue('ёлка');
  await dialog.getByRole('button', { name: 'Войти' }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(absent.joinChannel).toHaveBeenLastCalledWith('family', 'ёлка');
});

it('makes, changes, hides and removes a cabin', async () => {
  // Saving succeeds at once, without the real persistRooms.
  vi.mocked(absent.persistRooms).mockResolvedValue(DONE);
  spendEvening();
  show();
  await button('Меню каюты Мастерская').click();
  await item('Создать голосовую каюту').click();
  const name = page.getByLabelText('Название каюты');
  await expect.element(name).toHaveFocus();
  await page.getByRole('group', { name: 'Тип каюты' }).getByText('Смотрим вместе').click();
  await name.fill('Чердак');
  await button('Создать').click();
  // The field empties only after a successful submit, so waiting for this makes it right to read
  // the store on the next line.
  await expect.element(name).toHaveValue('');
  expect(rooms().channels.at(-1)).toMatchObject({ name: 'Чердак', kind: 'watch' });

  await button('Меню каюты Чердак').click();
  await item('Настроить каюту').click();
  await page.getByLabelText('Сколько людей').fill('4');
  await button('Сохранить').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Каюта настроена.');
  expect(rooms().channels.at(-1)).toMatchObject({ limit: 4 });

  await button('Меню каюты Чердак').click();
  await item('Заглушить каюту').click();
  await item('Пока не включу').click();
  await button(/^Семья Дом/).click();
  // Hiding applies to the cabin muted just above. The switch is turned back afterwards, because
  // its menu is needed for the removal.
  await page.getByRole('switch', { name: 'Скрыть заглушённые каюты' }).click();
  await expect.element(button(/Чердак/)).not.toBeInTheDocument();
  await page.getByRole('switch', { name: 'Скрыть заглушённые каюты' }).click();

  await button('Меню каюты Чердак').click();
  await item('Удалить каюту').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Удалить' }).click();
  await expect.element(button(/Чердак/)).not.toBeInTheDocument();
  await button('Меню каюты Общий').click();
  // Waiting for another item first proves that the menu is open; otherwise the missing removal
  // item would prove nothing.
  await expect.element(item('Клонировать каюту')).toBeVisible();
  expect(item('Удалить каюту').elements()).toEqual([]);
});

/** What somebody who wants to press it can't see whole, or can't reach. */
function findHidden(place: ParentNode = document): string[] {
  // Controls inside closed sections fail checkVisibility and are left out. A control within a
  // label is judged by the label, since pressing that works too. The start of the markup is
  // returned so that a failed test names the culprit.
  return [...place.querySelectorAll<HTMLElement>(CONTROLS)]
    .filter((control) => control.checkVisibility())
    .map((control) => control.closest('label') ?? control)
    .filter((control) => !isInReach(control))
    .map((control) => control.outerHTML.slice(0, 120));
}

function isInReach(control: HTMLElement): boolean {
  // Scrolling is instant because the rectangle is measured on the very next line.
  control.scrollIntoView({ block: 'center', behavior: 'instant' });
  const { left, right, top, width, height } = control.getBoundingClientRect();
  // One pixel is allowed for rounding: content of 101 in a box of 100 passes, 102 counts as cut.
  const isCut =
    control.scrollWidth > control.clientWidth + 1 ||
    control.scrollHeight > control.clientHeight + 1;
  if (left < 0 || right > innerWidth || isCut) return false;
  // Asks what lies at the middle: a control with left 10 and width 100 is probed at x 60.
  // Something foreign there means that it is covered.
  const hit = document.elementFromPoint(left + width / 2, top + height / 2);
  // Presses go through what is switched off.
  return control.contains(hit) || hit?.contains(control) === true;
}
