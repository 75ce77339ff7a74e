/*
 * Follows one shared link from the page address to a cabin, across a proposal that fails and a
 * second that succeeds. The intake has to start after the address is set and before the screen is
 * drawn, because the screen reads the waiting link as it mounts.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { Failure } from '../../../platform/failure';
import { peekSharedLink, startShareIntake } from '../../../platform/share-intake';
import { musicRoomManager } from '../../session/manager';
import { useOpenCabin } from '../../session/state';
import { CabinsScreen } from '../../ui/CabinsScreen';
import { leaveAll, makeFamily, talk } from '../../ui/family.fixture';
import type { Tunora } from '../tunora';

it('keeps a song from another app until a cabin has it', async () => {
  const link = 'https://music.yandex.ru/track/1';
  history.replaceState(null, '', `?share_url=${encodeURIComponent(link)}`);
  startShareIntake();
  makeFamily();
  // The first call rejects and later ones resolve, so the same link must survive one failure.
  const propose = vi.fn().mockRejectedValueOnce(new Failure('no_line')).mockResolvedValue(null);
  vi.spyOn(musicRoomManager, 'music', 'get').mockReturnValue({ propose } as unknown as Tunora);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() => root.render(<CabinsScreen onBack={() => {}} />));
  const card = page.getByRole('region', { name: 'Песня для каюты' });
  await expect.element(card).toHaveTextContent('Ссылка');

  flushSync(() => talk());
  await expect.poll(() => propose.mock.calls.length).toBe(1);
  // The hook proposes when its link or room changes, so the cabin is closed here and opened again
  // to bring on the second attempt.
  flushSync(() => useOpenCabin.setState({ cabin: null }));
  await expect.element(card).toBeVisible();
  flushSync(() => talk());
  await expect.element(card).not.toBeInTheDocument();
  // Both attempts carry the same address and the same title. The address brought no title, so the
  // one made from the link is used.
  expect(propose.mock.calls).toEqual(Array(2).fill([link, 'Песня из Яндекс Музыки']));
  expect(peekSharedLink()).toBeNull();
  root.unmount();
  leaveAll();
});
