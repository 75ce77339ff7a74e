import { getHostBridge } from '../../bridge/bridge';
import { detectPlatform } from '../../platform/detect';
import { appLog } from '../../platform/log';

/** Says why nothing can be recorded, and what the user can do about it. */
export function explainMicrophone(error: unknown): string {
  appLog.warn('media', 'microphone not opened', error);
  switch (error instanceof DOMException && error.name) {
    case 'NotAllowedError':
    case 'SecurityError':
      return `Нет доступа к микрофону. ${wayToAllow()}`;
    case 'NotFoundError':
      return 'Микрофон не найден. Подключите его и попробуйте ещё раз.';
    case 'NotReadableError':
    case 'AbortError':
      return 'Микрофон не отвечает. Возможно, его заняла другая программа: закройте её и попробуйте ещё раз.';
    default:
      return 'Нет доступа к микрофону';
  }
}

function wayToAllow(): string {
  if (detectPlatform() === 'android') {
    return 'Откройте настройки телефона: Разрешения → OrvantaKinvora → Микрофон.';
  }
  if (getHostBridge()) {
    return 'Разрешите его приложениям в настройках системы: «Конфиденциальность» → «Микрофон».';
  }
  return 'Разрешите его этой странице: значок слева от её адреса.';
}
