import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { loadRoomCatalog, rememberRoom, roomPin } from '../cabins/directory/catalog';
import { createMusicRoom } from '../cabins/directory/create-room';
import { useCabins } from '../cabins/directory/state';
import { buildBackupFile, openBackupFile } from '../messaging/backup/backup-file';
import { formatBackupFile, parseBackupFile } from '../messaging/backup/file-text';
import { restoreBackup } from '../messaging/backup/restore';
import { householdAccounts, sharedServer } from '../session/testing';
import { leave, logIn, startClient } from './testing/client';

const LIMIT = { timeout: 40_000 };

beforeEach(startClient);
afterEach(leave);

const names = async () => (await loadRoomCatalog()).map(({ name }) => name).sort();

function lose(what: string): void {
  for (const key of Object.keys(localStorage)) if (key.includes(what)) localStorage.removeItem(key);
}

it('loses no cabin to a second change, a broken line or an older copy on the server', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  const account = { ...mama, wsUrl: link.wsUrl };
  await logIn(account);
  const [kitchen] = await Promise.all([createMusicRoom('Кухня', '4071'), createMusicRoom('Баня')]);
  expect(await names()).toEqual(['Баня', 'Кухня']);
  const isOnServer = () =>
    vi.waitFor(() => {
      expect(localStorage.getItem(`orvanta.room.catalogBehind.v1:${mama.jid}`)).toBeNull();
    }, LIMIT);
  await isOnServer();

  await link.cut();
  await rememberRoom(kitchen, 'Столовая');
  await leave();
  expect(useCabins.getState().cabins).toEqual([]);
  await link.restore();
  await logIn(account);
  expect(await names()).toEqual(['Баня', 'Столовая']);

  await isOnServer();
  lose('catalogBlob');
  expect(await names()).toEqual(['Баня', 'Столовая']);
  expect(await roomPin(kitchen)).toBe('4071');
});

it('takes names and PINs to another device in the key file', async () => {
  const { mama } = await householdAccounts();
  await logIn(mama);
  const room = await createMusicRoom('Кухня', '4071');
  const file = formatBackupFile(await buildBackupFile('синий чайник'));
  await leave();
  lose('room.catalog');
  await logIn(mama);
  expect(await names()).toEqual([]);
  const opening = { password: 'синий чайник' };
  await restoreBackup(await openBackupFile(opening, await parseBackupFile(file)));
  expect(await loadRoomCatalog()).toEqual([{ jid: room, name: 'Кухня', members: [], pin: '4071' }]);
});
