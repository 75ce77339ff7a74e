/*
 * Turns trouble with the page's storage into a toast, with a text for each kind of trouble. All of
 * them share one topic, so a later notice replaces the earlier one.
 */
import { type StorageTrouble, useStorageTrouble } from '../platform/page-storage';
import { showToast } from './toast';

/** What is said about it later takes its place. */
export const STORAGE_TOPIC = 'storage';

const NOTICES: Record<StorageTrouble, string> = {
  refused:
    'Браузер не разрешает хранить данные. Писать можно, но переписка, ключи и настройки пропадут, когда вы закроете страницу.',
  'files refused':
    'Браузер не разрешает хранить файлы. Фото, которые не успеют уйти, пропадут, когда вы закроете страницу.',
  full: 'На устройстве закончилось место. Новые сообщения могут не уйти, а черновики и настройки – пропасть, когда вы закроете приложение.',
};

/** Says once what won't be there the next time. */
export function tellOfStorageTrouble(): void {
  const tell = ({ trouble }: ReturnType<typeof useStorageTrouble.getState>) => {
    if (trouble) showToast(NOTICES[trouble], { topic: STORAGE_TOPIC });
  };
  // A subscription hears only of later changes, so trouble that is already there has to be told
  // first.
  tell(useStorageTrouble.getState());
  useStorageTrouble.subscribe(tell);
}
