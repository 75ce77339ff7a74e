import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { QuestionHost } from '../../../kit/QuestionDialog';
import { musicRoomManager } from '../../session/manager';
import { CabinsScreen } from '../../ui/CabinsScreen';
import { DACHA, LIVING_ROOM, leaveAll, makeFamily, talk } from '../../ui/family.fixture';
import type { Tunora } from '../tunora';

it('plays in another cabin only when the user agrees, and leads to the player where they talk', async () => {
  makeFamily();
  talk();
  vi.spyOn(musicRoomManager, 'activeRoom', 'get').mockReturnValue(LIVING_ROOM);
  const music = {
    room: LIVING_ROOM,
    readHead: () => undefined,
    personOf: () => null,
  } as unknown as Tunora;
  vi.spyOn(musicRoomManager, 'music', 'get').mockReturnValue(music);
  const host = vi.spyOn(musicRoomManager, 'hostCabin').mockResolvedValue();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() =>
    root.render(
      <>
        <CabinsScreen onBack={() => {}} />
        <QuestionHost />
      </>,
    ),
  );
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
  root.unmount();
  leaveAll();
});
