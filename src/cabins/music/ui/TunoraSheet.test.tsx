import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { useSession } from '../../../chats/store';
import type { BareJid } from '../../../common/jid';
import { QuestionHost } from '../../../kit/QuestionDialog';
import { musicRoomManager } from '../../session/manager';
import { CabinsScreen } from '../../ui/CabinsScreen';
import { DACHA, LIVING_ROOM, leaveAll, makeFamily, PAPA, talk } from '../../ui/family.fixture';
import type { Tunora } from '../tunora';

let root: Root;

beforeEach(() => {
  makeFamily();
  talk();
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  root.unmount();
  leaveAll();
});

/** Mama talks in the living room, and hears the music of a cabin. */
function show(room: BareJid): void {
  vi.spyOn(musicRoomManager, 'activeRoom', 'get').mockReturnValue(LIVING_ROOM);
  const music = { room, readHead: () => undefined, personOf: () => null } as unknown as Tunora;
  vi.spyOn(musicRoomManager, 'music', 'get').mockReturnValue(music);
  flushSync(() =>
    root.render(
      <>
        <CabinsScreen onBack={() => {}} />
        <QuestionHost />
      </>,
    ),
  );
}

it('plays in another cabin only when the user agrees, and leads to the player where they talk', async () => {
  const host = vi.spyOn(musicRoomManager, 'hostCabin').mockResolvedValue();
  show(LIVING_ROOM);
  await page.getByRole('button', { name: /^К списку/ }).click();
  for (const answer of ['Отмена', 'Включить']) {
    expect(host).not.toHaveBeenCalled();
    await page.getByRole('button', { name: 'Tunora' }).click();
    await page.getByRole('dialog').getByRole('button', { name: /Дача/ }).click();
    await page.getByRole('dialog').getByRole('button', { name: answer }).click();
  }
  await expect.element(page.getByRole('region', { name: 'Панель Tunora' })).toBeVisible();
  expect(host.mock.calls).toEqual([[DACHA]]);
  await expect.element(page.getByRole('heading', { name: 'Гостиная' })).toBeVisible();
});

it('asks whom the user knows in the other cabin, where nobody hears the music before', async () => {
  const { contacts, setContacts, setMucMembers } = useSession.getState();
  setContacts([...contacts, { jid: DACHA, name: 'Дача', kind: 'group' }]);
  setMucMembers(DACHA, [{ jid: PAPA, affiliation: 'owner' }]);
  show(DACHA);
  await expect.element(page.getByText(/В каюте «Дача» не слышно вашей музыки/)).toBeVisible();
  await page.getByRole('button', { name: 'Посмотреть список' }).click();
  await page.getByRole('button', { name: 'Разрешить этим участникам' }).click();
  expect(page.getByText(/не слышно вашей музыки/).elements()).toEqual([]);
});
