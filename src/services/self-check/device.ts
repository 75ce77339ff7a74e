/*
 * Asks the browser what calls, notifications and storage can count on, and words the answers as
 * self-check results. The checks don't need each other and can run in any order. Inside a check
 * the order matters: the first trouble found is returned, so a result names one trouble even where
 * there are several. The checks of devices and TURN turn an exception into a 'bad' result, while
 * checkNotifications passes it on to its caller.
 */
import {
  notificationLeave,
  notificationsEnabled,
  wayToNotifications,
} from '../../alerts/notifications';
import { useSession } from '../../chats/store';
import { listMediaDevices } from '../../media/own/devices';
import { findAddresses } from '../../media/peer/ice-check';
import { composeIceServers, hasTurn } from '../../media/peer/ice-servers';
import { canCall } from '../../platform/can-call';
import { isMobileShell, isWeb } from '../../platform/detect';
import { appLog } from '../../platform/log';
import { type StorageTrouble, useStorageTrouble } from '../../platform/page-storage';
import { openSettings } from '../../platform/settings';
import { webPushDiagnostics } from '../../session/push/start';
import type { SelfCheckItem } from './report';

export async function checkMediaDevices(): Promise<SelfCheckItem> {
  const name = 'Микрофон и камера';
  try {
    // Browsers leave mediaDevices out on pages without a secure origin, and then there is nothing
    // to list.
    if (!navigator.mediaDevices) {
      return { name, level: 'bad', detail: 'браузер не даёт доступ к устройствам' };
    }
    const devices = await listMediaDevices();
    const microphones = devices.filter(({ kind }) => kind === 'audioinput');
    const allow = 'Разрешите доступ к микрофону в настройках системы или браузера.';
    if (microphones.length === 0) {
      const advice = `Подключите микрофон. Если он есть, ${allow.toLowerCase()}`;
      return { name, level: 'bad', detail: 'микрофон не найден', advice };
    }
    // A refused microphone is 'bad', a refused camera only 'warn', because one can still talk
    // without a picture. A computer with no camera at all can pass as 'ok' with a count of 0.
    if (await isDenied('microphone')) {
      return { name, level: 'bad', detail: 'доступ к микрофону запрещён', advice: allow };
    }
    const cameras = devices.filter(({ kind }) => kind === 'videoinput');
    const detail = `микрофонов ${countDevices(microphones)}, камер ${countDevices(cameras)}`;
    if (await isDenied('camera')) {
      const advice =
        'Вас будут только слышать. Разрешите доступ к камере в настройках системы или браузера.';
      return { name, level: 'warn', detail: 'доступ к камере запрещён', advice };
    }
    // Browsers hide the devices' names until access is given, so a single named microphone shows
    // that it was.
    if (microphones.some(({ label }) => label)) return { name, level: 'ok', detail };
    return {
      name,
      level: 'warn',
      detail: `${detail} (доступ ещё не давали)`,
      advice: 'Названия скрыты, пока не разрешён доступ. Запишите голосовое – система спросит.',
    };
  } catch (error) {
    return { name, level: 'bad', detail: String(error) };
  }
}

export async function checkTurnRelay(): Promise<SelfCheckItem> {
  const name = 'Сервер ретрансляции (TURN)';
  if (!canCall()) return { name, level: 'bad', detail: 'этот браузер не умеет звонить' };
  try {
    const servers = await composeIceServers();
    if (!hasTurn(servers)) {
      // The list is the server's, and who can't ask for it knows nothing of relays.
      if (useSession.getState().conn !== 'online') {
        return { name, level: 'skip', detail: 'проверим, когда будет связь с сервером' };
      }
      return {
        name,
        level: 'bad',
        detail: 'в списке нет ни одного TURN',
        advice:
          'Через мобильный интернет звонки соединяться не будут. Это чинится на сервере, или впишите свой TURN в Параметры → Расширенные.',
        button: { name: 'Вписать свой TURN', press: () => openSettings('advanced') },
      };
    }
    const { types, isLoginRefused, elapsedMs } = await findAddresses(servers, { untilRelay: true });
    // Only a TURN server gives an address of type 'relay'; the other types say nothing about it.
    // One such address is enough, so this is asked before the refused login, which may have come
    // from another server in the list.
    if (types.includes('relay')) {
      const detail = 'адрес через TURN получен – звонки пройдут и через мобильный интернет';
      return { name, level: 'ok', detail };
    }
    // A relay that refused the login did answer, so this must come before the text that says it
    // didn't.
    if (isLoginRefused) {
      return {
        name,
        level: 'bad',
        detail: 'реле не приняло логин и пароль',
        advice:
          'Свой TURN: проверьте логин и пароль в Параметры → Расширенные. Иначе это чинится на сервере.',
        button: { name: 'Проверить логин', press: () => openSettings('advanced') },
      };
    }
    // Types can repeat: host, host, srflx is shown as 'host, srflx', and an empty list as
    // 'ничего'. The time is rounded up, so 4200 ms reads as 5 с.
    const found = [...new Set(types)].join(', ') || 'ничего';
    return {
      name,
      level: 'bad',
      detail: `реле не ответило за ${Math.ceil(elapsedMs / 1000)} с (нашли: ${found})`,
      advice:
        'Звонки будут соединяться только внутри одной сети. Проверьте TURN на сервере или VPN.',
    };
  } catch (error) {
    return { name, level: 'bad', detail: `не удалось проверить: ${error}` };
  }
}

export async function checkNotifications(): Promise<SelfCheckItem> {
  const name = 'Уведомления';
  // A computer's browser also shows them from a tab.
  if (isWeb() && isMobileShell()) {
    const lines = (await webPushDiagnostics()).split('\n');
    // Trouble is recognised by these words in the report's text, capitals included, and the first
    // line with one of them becomes the detail. Whoever rewords the lines of webPushDiagnostics
    // must keep them in step with this pattern, or a trouble passes as 'ok'.
    const trouble = lines.find((line) => /НЕТ|НЕ |ЗАПРЕЩ|ошибка|не поддерживает/.test(line));
    if (!trouble) return { name, level: 'ok', detail: lines[0] ?? '' };
    const advice = 'Подробности в Параметры → Телефон → Пуш-уведомления.';
    return { name, level: 'warn', detail: trouble, advice };
  }
  switch (await notificationLeave()) {
    case 'impossible':
      return {
        name,
        level: 'warn',
        detail: 'их некому показать',
        advice: await wayToNotifications(),
      };
    case 'denied':
      return { name, level: 'bad', detail: 'запрещены', advice: await wayToNotifications() };
    case 'default':
      return {
        name,
        level: 'warn',
        detail: 'браузер ещё не спрашивал разрешения',
        advice: 'Нажмите «Тест» в Параметры → Уведомления и разрешите.',
        button: { name: 'Открыть', press: () => openSettings('notifications') },
      };
    case 'granted':
      // The system allows them here, so what remains is the app's own switch. Turned off there,
      // they are the user's choice and no fault, hence 'skip'.
      return notificationsEnabled()
        ? { name, level: 'ok', detail: 'разрешены' }
        : { name, level: 'skip', detail: 'выключены в Параметры → Уведомления' };
  }
}

/**
 * The record's type demands advice for each kind of trouble, so a new kind won't compile without
 * one.
 */
const STORAGE_ADVICE: Record<StorageTrouble, string> = {
  refused:
    'Ключи, переписка и заметки пропадут, когда вы закроете страницу. Разрешите ей хранить данные, или откройте её не в приватном окне.',
  'files refused': 'Фото, которые не успеют уйти, пропадут, когда вы закроете страницу.',
  full: 'Новое может не сохраниться. Освободите место на устройстве.',
};

export function checkStorage(): SelfCheckItem {
  const name = 'Память устройства';
  const { trouble } = useStorageTrouble.getState();
  if (!trouble) return { name, level: 'ok', detail: 'переписка и ключи сохраняются' };
  // Both kinds of refusal share this detail; only the advice tells whether everything is at stake
  // or just unsent photos.
  const detail = trouble === 'full' ? 'место закончилось' : 'браузер не разрешает хранить данные';
  return { name, level: 'bad', detail, advice: STORAGE_ADVICE[trouble] };
}

/** The browser lists the system's own choice as a device more. */
function countDevices(entries: readonly MediaDeviceInfo[]): number {
  // That extra entry has the groupId of the device it stands for: the default, its device and a
  // second microphone make three entries but two groups. Entries with an empty groupId count as
  // one together.
  return new Set(entries.map(({ groupId }) => groupId)).size;
}

async function isDenied(name: 'microphone' | 'camera'): Promise<boolean> {
  try {
    // Browsers that don't know this permission's name throw here. The answer is then false, as it
    // is for 'prompt': it means "not known to be denied", not "allowed", which is why
    // checkMediaDevices goes on to look at the names.
    const { state } = await navigator.permissions.query({ name });
    return state === 'denied';
  } catch (error) {
    appLog.debug('media', 'permission is unknown', { name, error });
    return false;
  }
}
