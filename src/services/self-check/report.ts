import { detectPlatform } from '../../platform/detect';
import { STATUS_REPORT_ICONS } from '../../session/status/view';

export interface SelfCheckItem {
  name: string;
  level: keyof typeof STATUS_REPORT_ICONS;
  detail: string;
  /** Which chats are meant. The user sees them, a report doesn't. */
  chats?: readonly string[];
  /** What helps; people see it only where something is wrong. */
  advice?: string;
  /** The same as a button, where the application can do it or lead there. */
  button?: { name: string; press: () => unknown };
}

export function isTrouble({ level }: SelfCheckItem): boolean {
  return level === 'bad' || level === 'warn';
}

/** As people read them: on a phone the end of the list is out of sight. */
export function troublesFirst(items: readonly SelfCheckItem[]): SelfCheckItem[] {
  return [...items.filter(isTrouble), ...items.filter((item) => !isTrouble(item))];
}

/** The results for somebody who wasn't there. */
export function selfCheckText(items: readonly SelfCheckItem[]): string {
  return [
    'Проверка связи Orvanta',
    `Платформа: ${detectPlatform()}`,
    `Время: ${new Date().toISOString()}`,
    '',
    ...items.flatMap(({ name, level, detail, advice }) => [
      `${STATUS_REPORT_ICONS[level]} ${name}: ${detail}`,
      ...(advice ? [`     → ${advice}`] : []),
    ]),
  ].join('\n');
}
