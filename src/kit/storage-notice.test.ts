/*
 * Makes every write to storage fail for lack of space, and checks that two lost writes bring only
 * one toast.
 */
import { expect, it, vi } from 'vitest';
import { storedText } from '../platform/stored-text';
import { tellOfStorageTrouble } from './storage-notice';

it('says once that there is no space, however much is not stored', () => {
  const setItem = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  tellOfStorageTrouble();
  // Listening alone says nothing as long as nothing has gone wrong.
  expect(document.querySelectorAll('.toast')).toHaveLength(0);
  expect([storedText.write('a', '1'), storedText.write('b', '2')]).toEqual([false, false]);
  expect(document.querySelectorAll('.toast')).toHaveLength(1);
  setItem.mockRestore();
});
