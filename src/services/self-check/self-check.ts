import { isRoom } from '../chats/contact-list';
import { useSession } from '../chats/store';
import type { ConnState } from '../chats/types';
import { omemoManager } from '../omemo/manager';
import { detectPlatform } from '../platform/detect';
import { STATUS_REPORT_ICONS } from '../session/status/view';

const CONN_TEXTS: Record<ConnState, string> = {
  idle: 'ещё не подключались',
  connecting: 'подключаемся',
  online: 'на связи',
  error: 'ошибка',
  offline: 'отключены',
  reconnecting: 'переподключаемся',
};

export interface SelfCheckItem {
  name: string;
  level: keyof typeof STATUS_REPORT_ICONS;
  detail: string;
  /** What helps; people see it only where something is wrong. */
  advice?: string;
}

/** What stands between the user and a working chat, in the order in which it has to work. */
export async function runSelfCheck(): Promise<SelfCheckItem[]> {
  return [checkServerLink(), checkEncryption(), checkGroups()];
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

function checkServerLink(): SelfCheckItem {
  const name = 'Связь с сервером';
  const { conn, jid, error } = useSession.getState();
  if (conn === 'online') return { name, level: 'ok', detail: `${CONN_TEXTS.online}, ${jid}` };
  return {
    name,
    level: 'bad',
    detail: `состояние: ${CONN_TEXTS[conn]}${error ? `, ${error}` : ''}`,
    advice: 'Проверьте интернет. Если он есть – выйдите и войдите заново.',
  };
}

function checkEncryption(): SelfCheckItem {
  const name = 'Шифрование';
  if (omemoManager.isReady()) {
    return { name, level: 'ok', detail: `готово, устройство ${omemoManager.getDeviceId() ?? '?'}` };
  }
  return {
    name,
    level: 'warn',
    detail: 'не готово',
    advice: 'Обычно поднимается через пару секунд после входа. Если нет – перезайдите.',
  };
}

function checkGroups(): SelfCheckItem {
  const name = 'Группы';
  const groups = useSession.getState().contacts.filter(isRoom);
  if (groups.length === 0) return { name, level: 'skip', detail: 'групп нет' };
  const joined = groups.filter(({ mucJoined }) => mucJoined).length;
  const detail = `в группах ${joined} из ${groups.length}`;
  if (joined === groups.length) return { name, level: 'ok', detail };
  return {
    name,
    level: 'warn',
    detail,
    advice:
      'В части групп мы не находимся – оттуда сообщения приходить не будут. Помогает перезаход.',
  };
}
