import { abortable } from '../../common/abortable';
import { jidLocal } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { savedPlace, saveFailure, saveFile } from '../../platform/save-file';
import { buildBackupFile, openBackupFile } from './backup-file';
import { formatBackupFile, parseBackupFile } from './file-text';
import { type Restored, restoreBackup } from './restore';

/** Lets the user keep keys and chats in one file. */
export async function saveKeyFile(password: string, signal: AbortSignal): Promise<void> {
  const file = await abortable(buildBackupFile(password), signal);
  const day = new Date().toISOString().slice(0, 10);
  const name = `ruredazidar-${jidLocal(file.account) || 'backup'}-${day}.ocbak`;
  const saved = await saveFile(formatBackupFile(file), name);
  if (!saved.ok) {
    appLog.warn('backup', 'file not saved', saved);
    throw saveFailure(saved);
  }
  const place = savedPlace(saved);
  showToast(`Файл переезда сохранён${place && `: ${place}`}`);
}

/**
 * Lets the user choose such a file, and puts everything in it in its place. Once that has begun, it
 * also ends.
 */
export async function restoreFromKeyFile(
  password: string,
  title: string,
  signal: AbortSignal,
): Promise<void> {
  const file = await parseBackupFile(await abortable(pickBackupFile(), signal));
  const restored = await restoreBackup(await openBackupFile({ password, signal }, file));
  const { text, sticky } = restoreResultText(title, restored);
  showToast(text, { sticky });
}

const NOTES_TROUBLES = {
  broken: 'Заметки из копии не прочитались',
  quota: 'Заметки не поместились – мало места',
  error: 'Заметки не сохранились',
};

function restoreResultText(title: string, { keepsOwnKeys, history, notes }: Restored) {
  const troubles: string[] = [];
  if (history === 'not_stored') {
    troubles.push('История не поместилась на диске: освободите место и не закрывайте приложение');
  }
  if (history === 'tab') troubles.push('История здесь, пока открыта эта вкладка');
  if (notes !== 'none' && notes !== 'ok') troubles.push(NOTES_TROUBLES[notes]);
  const kept = history === 'none' ? [] : ['История на месте'];
  const outcome = keepsOwnKeys ? [...kept, 'Ключ на этом устройстве остался прежний'] : [title];
  return { text: [...outcome, ...troubles].join('. '), sticky: troubles.length > 0 };
}

function pickBackupFile(): Promise<File> {
  return new Promise((resolve, reject) => {
    const input = document.createElement('input');
    input.type = 'file';
    input.accept = '.ocbak,.json,text/plain';
    input.addEventListener('cancel', () => reject(new Failure('backup_not_chosen')));
    input.addEventListener('change', () => {
      const [file] = input.files ?? [];
      if (file) resolve(file);
      else reject(new Failure('backup_not_chosen'));
    });
    input.click();
  });
}
