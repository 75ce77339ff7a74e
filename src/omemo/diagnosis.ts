import { errorText, Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { type DeviceLists, isItemNotFound } from './device-lists';
import { fingerprintFromPubB64 } from './fingerprint';
import type { Login, Surroundings } from './login';
import type { Publication } from './publication';
import { bundleQuery, readBundle } from './published-keys';

const SHOWN_FINGERPRINT = 23;
const SHOWN_FOREIGN_FINGERPRINT = 16;

/** What one look at the server has shown. */
interface Finding {
  isFault: boolean;
  line: string;
}

/** Compares what others find of this device with what it has, for the user to read. */
export function createDiagnosis(
  login: Login,
  { keys, getXmpp }: Pick<Surroundings, 'keys' | 'getXmpp'>,
  { lists, publication }: { lists: DeviceLists; publication: Publication },
) {
  async function checkList(deviceId: number): Promise<Finding[]> {
    const { ids, isRead } = await lists.fetchDeviceList(login.account, { fresh: true });
    if (!isRead) {
      const reason = errorText(new Failure('devices_unread'));
      return [{ isFault: true, line: `✗ ${reason}` }];
    }
    const isListed = ids.includes(deviceId);
    return [
      { isFault: false, line: `Устройства на сервере: ${ids.join(', ') || '(пусто)'}` },
      isListed
        ? { isFault: false, line: '✓ Наш rid в списке устройств.' }
        : { isFault: true, line: '✗ Нашего rid НЕТ в списке – собеседники не видят нас.' },
    ];
  }

  async function checkBundle(deviceId: number, own: string): Promise<Finding> {
    try {
      const published = await readPublishedKey(deviceId);
      if (!published) return { isFault: true, line: '✗ Наш bundle на сервере не найден.' };
      if (published === own) {
        return { isFault: false, line: '✓ Опубликованный ключ совпадает с локальным.' };
      }
      const shown = published.slice(0, SHOWN_FOREIGN_FINGERPRINT);
      const line = `✗ КЛЮЧ НА СЕРВЕРЕ ДРУГОЙ (${shown}…) – вот почему входящие не читаются.`;
      return { isFault: true, line };
    } catch (error) {
      return { isFault: true, line: `✗ Не удалось прочитать bundle: ${errorText(error)}` };
    }
  }

  /** Not like the keys of others: a wrong one must not pass for this device's own. */
  async function readPublishedKey(deviceId: number): Promise<string> {
    const client = getXmpp();
    if (!client) throw new Failure('no_line');
    try {
      const answer = await client.iqCaller.request(bundleQuery(login.account, deviceId));
      return fingerprintFromPubB64(readBundle(answer)?.identityKey ?? '');
    } catch (error) {
      if (isItemNotFound(error)) return '';
      throw error;
    }
  }

  async function publishAgain(): Promise<string> {
    try {
      await publication.announce();
      appLog.marker('OMEMO_DIAG_FIX');
      return '→ Исправлено: ключи переопубликованы.';
    } catch (error) {
      return `→ Переопубликовать не вышло: ${errorText(error)}`;
    }
  }

  return async function diagnoseAndFix(): Promise<string> {
    const own = await keys.workerGetFingerprint(login.account);
    if (!own) return errorText(new Failure('keys_not_ready'));
    const { deviceId, fingerprint } = own;
    const findings = [...(await checkList(deviceId)), await checkBundle(deviceId, fingerprint)];
    const isFaulty = findings.some(({ isFault }) => isFault);
    return [
      `Моё устройство (rid): ${deviceId}`,
      `Локальный отпечаток: ${fingerprint.slice(0, SHOWN_FINGERPRINT)}…`,
      ...findings.map(({ line }) => line),
      isFaulty
        ? await publishAgain()
        : 'Всё сходится. Если входящие всё равно 🔒 – жмите «🔧 Наладить шифрование» под сообщением.',
    ].join('\n');
  };
}
