import { getHostBridge } from '../../bridge/bridge';
import { detectPlatform } from '../../platform/detect';

/** What a camera that doesn't open needs from the user. `isFlipping`: another one has worked. */
export function cameraErrorText(error: unknown, isFlipping = false): string {
  const { name, message } = error instanceof Error ? error : { name: '', message: '' };
  if (name === 'NotAllowedError' || /permission|denied/i.test(message)) {
    return `Нет доступа к камере. ${wayToAllow()}`;
  }
  const isMissing = name === 'NotFoundError' || /device not found/i.test(message);
  // Only one program at a time gets a camera on most systems.
  const isTaken = name === 'NotReadableError' || name === 'AbortError';
  if (isFlipping) {
    return isMissing || isTaken
      ? 'Вторая камера не ответила. Закройте другие приложения с камерой и нажмите Поменять ещё раз.'
      : 'Не удалось сменить камеру';
  }
  if (isMissing) {
    return 'Камера не найдена. Закройте другие приложения с камерой и откройте снова.';
  }
  return isTaken
    ? 'Камера занята. Закройте программу, которая её использует, и попробуйте снова.'
    : 'Нет доступа к камере или микрофону';
}

function wayToAllow(): string {
  if (detectPlatform() === 'android') return 'Разрешите её в настройках телефона.';
  return getHostBridge()
    ? 'Разрешите её приложениям в настройках системы: «Конфиденциальность» → «Камера».'
    : 'Разрешите её этой странице: значок слева от адреса.';
}
