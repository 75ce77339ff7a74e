import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import { CabinsScreen } from './CabinsScreen';
import { leaveAll, makeFamily, talk } from './family.fixture';

/** What the navigation takes at the bottom. */
const BAR_PX = 58;
const NAMES = [
  ...['Папа', 'Оля', 'Александра Сергеевна', 'Дедушка Коля', 'Тётя Света'],
  ...['Максим', 'Екатерина', 'Бабушка Нина', 'Вениамин'],
];

let root: Root;
let camera: MediaStream;

beforeEach(() => {
  makeFamily();
  const canvas = document.createElement('canvas');
  canvas.getContext('2d')?.fillRect(0, 0, 1, 1);
  camera = canvas.captureStream();
  const box = document.body.appendChild(document.createElement('div'));
  box.style.cssText = `position: fixed; inset: 0 0 ${BAR_PX}px`;
  root = createRoot(box);
});

afterEach(() => {
  root.unmount();
  leaveAll();
  useSettings.setState({ cabinHideVideo: false });
  document.body.replaceChildren();
});

/** So many others and the user talk, all of them with a camera. */
function showWith(count: number): void {
  const others = NAMES.slice(0, count).map((name, index) => ({
    ...{ name, nick: `guest·${index}` },
    person: bareJid(`guest-${index}@household.test`),
  }));
  const { contacts, setContacts } = useSession.getState();
  setContacts([...contacts, ...others.map(({ person, name }) => ({ jid: person, name }))]);
  talk({}, others, camera);
  flushSync(() => root.render(<CabinsScreen onBack={() => {}} />));
}

const tiles = () => page.getByRole('list', { name: 'Кто в каюте' }).getByRole('listitem');

it.each([
  [720, 560],
  [390, 844],
  [360, 640],
])('shows ten people and their names at once in a window of %i by %i', async (width, height) => {
  await page.viewport(width, height);
  showWith(9);
  expect(tiles().elements()).toHaveLength(10);
  const bar = page.getByRole('toolbar', { name: 'Голос' }).element().getBoundingClientRect();
  for (const tile of tiles().elements()) {
    const picture = tile.querySelector('video')?.getBoundingClientRect();
    expect(picture?.height).toBeGreaterThan(60);
    expect(picture?.width).toBeGreaterThan(110);
    expect(picture?.bottom).toBeLessThanOrEqual(bar.top);
    const name = tile.querySelector('b');
    expect(name?.scrollHeight, name?.textContent).toBeLessThanOrEqual(name?.clientHeight ?? 0);
    // A word that is broken makes more lines than there are words.
    const lines = Math.round((name?.clientHeight ?? 0) / 19);
    expect(lines).toBeLessThanOrEqual(name?.textContent.split(' ').length ?? 0);
  }
});

it('keeps the names off the planets of those whom nobody sees', async () => {
  await page.viewport(390, 844);
  useSettings.setState({ cabinHideVideo: true });
  showWith(9);
  const unseen = tiles()
    .elements()
    .filter((tile) => !tile.querySelector('video'));
  expect(unseen).toHaveLength(9);
  for (const tile of unseen) {
    const planet = tile.querySelector('.avatar')?.getBoundingClientRect();
    const name = tile.querySelector('b')?.getBoundingClientRect();
    expect(planet?.bottom, tile.textContent ?? '').toBeLessThanOrEqual(name?.top ?? 0);
  }
});

it('shows few people in the round window, and nobody to whom pictures are unwelcome', async () => {
  await page.viewport(720, 560);
  showWith(1);
  const faces = page.getByRole('region', { name: 'Участники разговора' });
  expect(faces.element().querySelectorAll('video')).toHaveLength(2);
  await page.getByRole('button', { name: 'Подробнее о каюте' }).click();
  await page.getByRole('switch', { name: 'Не получать видео' }).click();
  await expect
    .element(tiles().nth(1).getByLabelText('Камера включена', { exact: true }))
    .toBeInTheDocument();
  expect(document.querySelectorAll('video')).toHaveLength(2);
});
