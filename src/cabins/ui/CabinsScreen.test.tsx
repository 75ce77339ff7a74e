import { Profiler } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useRoomCall } from '../../calls/group/manager';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { offerBack } from '../../kit/back-stack';
import { noteOutside, resetMucSendReady } from '../../messaging/rooms/standing';
import { showPublishedDevices } from '../../omemo/devices-to-check';
import { deviceTrust } from '../../omemo/trust';
import { Failure } from '../../platform/failure';
import { useSettings } from '../../platform/settings';
import { cabinDirectory } from '../directory/directory';
import { useCabins } from '../directory/state';
import { musicRoomManager } from '../session/manager';
import { useOpenCabin } from '../session/state';
import { CabinsScreen } from './CabinsScreen';
import { DACHA, LIVING_ROOM, leaveAll, ME, makeFamily, OLYA, PAPA, talk } from './family.fixture';

let root: Root;
const onBack = vi.fn();
const onDraw = vi.fn();

beforeEach(() => {
  makeFamily();
  const box = document.body.appendChild(document.createElement('div'));
  box.style.height = '780px';
  root = createRoot(box);
});

afterEach(() => {
  root.unmount();
  leaveAll();
  document.body.replaceChildren();
});

function show(): void {
  flushSync(() =>
    root.render(
      <Profiler id="cabins" onRender={onDraw}>
        <CabinsScreen onBack={onBack} />
      </Profiler>,
    ),
  );
}

const button = (name: string | RegExp) => page.getByRole('button', { name });
const back = () => flushSync(() => void offerBack());

it.each([
  ['reconnecting', false, 'Нет связи – каюты появятся после подключения'],
  ['online', false, 'Ищем каюты…'],
  ['online', true, 'Кают пока нет. Создайте первую – и зовите своих.'],
] as const)('says why the list is empty: %s, %s', async (conn, isLoaded, text) => {
  useSession.setState({ conn, contacts: [] });
  useCabins.setState({ cabins: [], isLoaded });
  show();
  await expect.element(page.getByRole('status')).toHaveTextContent(text);
});

it('calls no cabin empty while nobody can tell who is there', async () => {
  show();
  await expect.element(button(/^Гостиная.*пусто/)).toBeVisible();
  flushSync(() => useSession.setState({ conn: 'reconnecting' }));
  await expect.element(button(/^Гостиная.*когда есть связь/)).toBeVisible();
  expect(page.getByText(/^Тихо/).elements()).toEqual([]);
  flushSync(() => {
    useSession.setState({ conn: 'online' });
    noteOutside(LIVING_ROOM, 'kicked');
  });
  await expect.element(button(/^Гостиная.*видно изнутри/)).toBeVisible();
  expect(page.getByText(/^Тихо/).elements()).toEqual([]);
  resetMucSendReady();
});

it('closes one thing with each Back, and the talk goes on', async () => {
  talk();
  show();
  await button(/^Папа/).click();
  await expect.element(page.getByRole('menu')).toBeVisible();
  back();
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  await button('Пригласить').click();
  back();
  await expect.element(page.getByRole('region', { name: 'Пригласить' })).not.toBeInTheDocument();
  expect(button('Выйти из каюты').elements()).toHaveLength(1);
  back();
  await expect.element(button(/Гостиная.*вы здесь/)).toBeVisible();
  expect(onBack).not.toHaveBeenCalled();
  back();
  expect(onBack).toHaveBeenCalledOnce();
  expect(useOpenCabin.getState().cabin?.voice).toBe('on');
});

it('is back at the list when the cabin closes, also when the user comes in again', async () => {
  talk();
  show();
  flushSync(() => useOpenCabin.setState({ cabin: null }));
  await expect.element(page.getByRole('list', { name: 'Каюты' })).toBeVisible();
  flushSync(() => talk());
  await button(/Гостиная.*вы здесь/).click();
  await expect.element(page.getByText('3 / 10 в голосе')).toBeVisible();
});

it('says why somebody is not heard, and leads to what helps', async () => {
  talk();
  deviceTrust.recordRosterBaseline(PAPA, [1]);
  showPublishedDevices(PAPA, [1, 2]);
  show();
  expect(button('Сверить').elements()).toEqual([]);
  const error = 'Ждёт вашего подтверждения';
  useRoomCall.setState(({ call }) => ({
    call: call && {
      ...call,
      peers: call.peers.map((peer) => ({ ...peer, state: 'failed', error })),
    },
  }));
  await expect.element(button(/^Папа.*Ждёт вашего подтверждения/)).toBeVisible();
  await button('Сверить').click();
  await expect.element(page.getByRole('dialog')).toBeVisible();
  useSettings.setState({ omemoDeviceTrust: {} });
});

it('makes a cabin with all digits of its PIN or none, and keeps what was typed after a failure', async () => {
  const create = vi.spyOn(cabinDirectory, 'create').mockRejectedValueOnce(new Failure('no_line'));
  create.mockResolvedValueOnce(DACHA);
  show();
  await button('Новая каюта').click();
  const pin = page.getByLabelText('Пинкод');
  await expect.element(button('Создать')).toBeEnabled();
  await userEvent.type(pin, 'a12b3');
  await expect.element(button('Создать')).toBeDisabled();
  await userEvent.type(pin, '45');
  await expect.element(pin).toHaveValue('1234');
  const people = page.getByRole('checkbox');
  expect(people.elements()).toHaveLength(2);
  await page.getByRole('checkbox', { name: 'Папа' }).click();
  await expect.element(page.getByText('Видят каюту: вы, Папа')).toBeVisible();
  await button('Создать').click();
  await expect.element(page.getByText('Нет связи с сервером')).toBeVisible();
  await button('Создать').click();
  await expect.element(pin).not.toBeInTheDocument();
  expect(create).toHaveBeenLastCalledWith('Гостиная', { pin: '1234', see: [PAPA] });
});

it('leads into one cabin with a double click, though that one comes first then', async () => {
  const join = vi.spyOn(cabinDirectory, 'join').mockImplementation(async (room) => {
    const calm = {
      isPushToTalk: false,
      isDeafened: false,
      player: null,
      notice: null,
      error: null,
    };
    flushSync(() => useOpenCabin.setState({ cabin: { room, voice: 'joining', ...calm } }));
    return true;
  });
  show();
  const names = () =>
    page
      .getByRole('listitem')
      .elements()
      .map(({ textContent }) => textContent);
  const [, second] = page.getByRole('listitem').elements();
  expect(names()[1]).toContain('Дача');
  if (second) await userEvent.dblClick(second);
  expect(join.mock.calls).toEqual([[DACHA]]);
  back();
  await vi.waitFor(() => expect(names()[0]).toContain('Дача'));
});

it('lets guests take a cabin from their list, and nobody of whom the room has told nothing yet', async () => {
  const remove = { name: 'Убрать из списка' };
  const quit = vi.spyOn(cabinDirectory, 'quit').mockResolvedValue();
  show();
  await button(/^Гостиная/).click({ button: 'right' });
  await expect.element(page.getByRole('menuitem', { name: 'Войти' })).toBeVisible();
  expect(page.getByRole('menuitem', remove).elements()).toEqual([]);
  back();
  useSession.getState().setMucMembers(LIVING_ROOM, [
    { jid: ME, affiliation: 'member' },
    { jid: PAPA, affiliation: 'owner' },
  ]);
  await button(/^Гостиная/).click({ button: 'right' });
  await page.getByRole('menuitem', remove).click();
  expect(quit).toHaveBeenCalledWith(LIVING_ROOM);
});

it('gives access back to whom it was taken from when the server refuses', async () => {
  talk();
  useSession.getState().setMucMembers(LIVING_ROOM, [
    { jid: ME, affiliation: 'owner' },
    { jid: PAPA, affiliation: 'member' },
    { jid: bareJid('uncle@household.test'), affiliation: 'member' },
  ]);
  let refuse = () => {};
  const invite = vi.spyOn(cabinDirectory, 'invite').mockImplementation(
    () =>
      new Promise((_, reject) => {
        refuse = () => reject(new Failure('no_answer'));
      }),
  );
  show();
  await button('Пригласить').click();
  const olya = page.getByRole('checkbox', { name: 'Оля' });
  await olya.click();
  await expect.element(olya).toBeChecked();
  await expect.element(olya).toBeDisabled();
  refuse();
  await expect.element(olya).not.toBeChecked();
  expect(invite).toHaveBeenCalledWith(LIVING_ROOM, OLYA);
  await expect.element(page.getByText('Видят каюту: вы, Папа, uncle')).toBeVisible();
});

it('talks once for each hold, and never longer than it is held', async () => {
  const presses: string[] = [];
  vi.spyOn(musicRoomManager, 'pttDown').mockImplementation(() => void presses.push('down'));
  vi.spyOn(musicRoomManager, 'pttUp').mockImplementation(() => void presses.push('up'));
  const key = (type: string, repeat = false) =>
    window.dispatchEvent(new KeyboardEvent(type, { code: 'Space', repeat, cancelable: true }));
  const taken = () => presses.splice(0).join(' ');
  talk({ isPushToTalk: true });
  show();
  key('keydown');
  key('keydown', true);
  key('keyup');
  expect(taken()).toBe('down up');
  key('keydown');
  window.dispatchEvent(new Event('blur'));
  key('keydown', true);
  expect(taken()).toBe('down up');
  const microphone = button('Рация').element();
  const point = (type: string) =>
    microphone.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  key('keydown');
  point('pointerout');
  expect(taken()).toBe('down');
  key('keyup');
  expect(taken()).toBe('up');
  await userEvent.tab();
  expect(document.activeElement?.tagName).toBe('BUTTON');
  key('keydown');
  expect(taken()).toBe('');
  point('pointerdown');
  point('pointerout');
  expect(taken()).toBe('down up');
  point('pointerdown');
  flushSync(() => talk({ isPushToTalk: false }));
  expect(taken()).toBe('down up');
});

it('makes somebody louder for the user alone, and leads the keyboard round', async () => {
  talk();
  show();
  await button(/^Папа/).click();
  const slider = page.getByRole('slider', { name: 'Громкость у меня: Папа' });
  await slider.fill('250');
  const reset = button('Громкость 250 %. Вернуть 100 %');
  (slider.element() as HTMLElement).focus();
  const stops = [reset, page.getByRole('menuitem', { name: 'Заглушить у себя' }), slider];
  for (const stop of stops) {
    await userEvent.tab();
    await expect.element(stop).toHaveFocus();
  }
  await reset.click();
  await expect.element(slider).toHaveValue('100');
  const call = page.getByRole('menuitem', { name: 'Позвонить – после голоса каюты' });
  await expect.element(call).toBeDisabled();
  await expect.element(page.getByRole('menuitem', { name: 'Убрать из каюты' })).toBeVisible();

  // Nobody rings their own other device.
  back();
  flushSync(() => talk({ voice: 'off' }, [{ nick: 'mama·bbb2', person: ME }]));
  await button(/^Вы ·/).click();
  await expect.element(page.getByRole('menuitem', { name: 'Написать' })).toBeVisible();
  expect(page.getByRole('menuitem', { name: /^Позвонить/ }).elements()).toEqual([]);
});

it('draws nothing anew while people write elsewhere', async () => {
  talk();
  show();
  const write = () => {
    onDraw.mockClear();
    for (let index = 0; index < 20; index++) {
      const text = { id: `m${index}`, from: OLYA, to: ME, body: 'Привет', ts: Date.now() + index };
      flushSync(() => useSession.getState().addMessage({ ...text, mine: false }));
    }
    expect(onDraw).not.toHaveBeenCalled();
  };
  write();
  await button('Пригласить').click();
  write();
  back();
  back();
  write();
});
