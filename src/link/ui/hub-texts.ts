import type { LinkDevice } from '../book';
import type { LinkCapabilities, LinkKind } from '../desk-id';

export const LINK_DEVICE_NAMES: Readonly<Record<LinkKind, string>> = {
  windows: 'компьютер',
  android: 'телефон',
  web: 'браузер',
};

export const ONLY_COMPUTERS = 'Окно управления открывается к компьютеру.';

/** What this device offers to others. */
export function linkAccessText({ unattended, control, screen }: LinkCapabilities): string {
  if (unattended) {
    return 'По номеру и PIN этот компьютер открыт без подтверждения. Экран и управление включаются сразу. Выключить можно здесь.';
  }
  if (control && screen) {
    return 'Экран и файлы в сеансе Link. Управление включаете вы, кнопкой. Без вас его нет.';
  }
  if (control) {
    return 'Экран этим окном не открывается. Файлы в сеансе есть. Управление включится, только если экран открылся.';
  }
  return 'Отсюда экран не показать. Файлы в сеансе есть. Управлять этим устройством нельзя.';
}

interface PersonState {
  /** Pressed once. */
  isPicked: boolean;
  /** What a press on the person means, if it is known. */
  device: LinkDevice | undefined;
  /** A whole PIN has been typed. */
  hasPin: boolean;
}

export function linkPersonHint({ isPicked, device, hasPin }: PersonState): string {
  const isComputer = device?.kind === 'windows';
  if (!isPicked) {
    if (!device) return 'Два нажатия открывают окно';
    const name = LINK_DEVICE_NAMES[device.kind];
    if (!isComputer) return name;
    return device.open ? `${name} – по PIN` : `${name} – «Принять»`;
  }
  if (device && !isComputer) return ONLY_COMPUTERS;
  return device?.open && !hasPin
    ? 'Ещё раз – окно Link. С PIN войдёт сразу.'
    : 'Ещё раз – открыть окно';
}
