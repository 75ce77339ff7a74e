import { appLog } from './log';

/** What people read about each failure. "{}" stands for what only the moment knows. */
const WORDS = {
  no_line: 'Нет связи с сервером',
  no_answer: 'Сервер не отвечает',
  line_ended: 'Сервер прервал связь',
  login_refused: 'Неверный логин или пароль',
  login_unchecked: 'Сервер пока не может проверить пароль',
  domain_unknown: 'Этот сервер не знает такого домена',
  no_mechanism: 'Этот сервер не пускает по логину и паролю',
  stanza_too_long: 'Слишком длинно для одного сообщения',

  refused: 'Сервер не согласился. Попробуйте ещё раз чуть позже.',
  not_allowed: 'Сервер этого не разрешает.',
  not_found: 'По этому адресу никого нет.',
  other_server_silent: 'Сервер собеседника не отвечает.',
  server_busy: 'Сервер перегружен. Попробуйте ещё раз чуть позже.',

  no_such_address: 'Таких адресов не бывает. Адрес пишется так: имя@сервер',
  own_address: 'Себя добавить нельзя: для заметок есть «Избранное»',

  file_not_sent: '{}',
  file_not_fetched: '{}',
  file_not_opened: '{}',

  not_in_room: '{}',
  room_untitled: 'Укажите название',
  too_many_channels: 'Лимит: не больше {} канала',
  too_many_groups: 'Лимит: не больше {} чатов/групп',
  members_unchecked: 'Не удалось проверить участников',
  members_not_saved: 'Список участников не сохранился',
  members_changed: 'Список участников изменился. Проверьте комнату перед отправкой.',
  members_not_yours: 'Менять состав участников могут владелец и админы',
} as const;

const UNEXPLAINED = 'Не получилось. Попробуйте ещё раз чуть позже.';

export type FailureCode = keyof typeof WORDS;

/** A failure that people may hear of, in the words that its code stands for. */
export class Failure extends Error {
  constructor(
    readonly code: FailureCode,
    readonly detail = '',
    /** For the log. */
    message = wordsOf(code, detail),
  ) {
    super(message);
  }
}

/** What to show of anything that was thrown. What nobody has words for goes to the log. */
export function errorText(error: unknown): string {
  if (error instanceof Failure) return wordsOf(error.code, error.detail);
  appLog.warn('app', 'failure without words', error);
  return UNEXPLAINED;
}

function wordsOf(code: FailureCode, detail: string): string {
  return WORDS[code].replace('{}', () => detail);
}
