/*
 * Turns failures into the Russian sentences that people read. Code that fails throws a Failure
 * with a code and, where the sentence has a gap, a detail; whoever catches something hands it to
 * errorText, which finds the sentence by that code and fills the gap. The table is the single
 * source: the type of the codes is derived from its keys, and the error's default message and the
 * shown text come from the same lookup. Anything else that was thrown is logged and answered with
 * one general sentence, so its own wording doesn't reach the reader.
 */
import { appLog } from './log';

/** What people read about each failure. "{}" stands for what only the moment knows. */
const WORDS = {
  /** Whoever has found the failure has the words for it. */
  explained: '{}',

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

  logged_out: 'Сначала войдите в аккаунт',
  line_lost: 'Связь с сервером прервалась. Попробуйте ещё раз.',
  text_empty: 'Пустой текст',
  text_unprintable: 'В тексте есть служебные символы, которые нельзя передать. Удалите их.',
  message_not_sealed_yet:
    '🔒 Шифрование пока недоступно. Сообщение сохранено, повторим отправку автоматически.',
  message_without_readers:
    '🔒 В группе нет получателей OMEMO (нужны real JID членов группы). Дождитесь подключения участников. Открытым текстом не отправляем.',
  message_still_leaving: 'Сообщение ещё отправляется. Попробуйте немного позже.',
  message_unknown_to_room:
    'У сообщения нет stanza-id группы – модерация невозможна. Такое бывает у старых сообщений, загруженных до обновления.',
  moderation_forbidden: 'Не хватает прав: удалять в группе может только модератор или владелец.',
  moderation_unknown: 'Сервер группы не поддерживает модерацию (нужен mod_muc_moderation).',
  moderation_refused: 'Сервер группы не удалил сообщение.',
  edit_too_long: 'Текст слишком длинный для правки. Сократите его или отправьте новым сообщением.',
  edit_not_sealed_yet: '🔒 Шифрование пока недоступно. Правка не отправлена.',
  edit_not_sealed: '🔒 Не удалось зашифровать правку. Попробуйте ещё раз.',
  deletion_not_sealed_yet: '🔒 Шифрование пока недоступно. Удаление не отправлено.',
  deletion_not_sealed: '🔒 Не удалось защитить удаление. Повторите после подключения.',
  change_without_readers: '🔒 Не найдены устройства участников группы.',
  change_of_other_account: 'Аккаунт сменился. Локальная история не изменена.',

  file_not_sent: '{}',
  file_not_read: 'Файл не читается. Возможно, его переместили или удалили.',
  sticker_of_telegram:
    'Этот стикер в формате Telegram .tgs (Lottie). Мы крутим webm и gif. Переимпортируйте пак или пришлите логи диалога из меню трёх точек.',
  file_not_kept: 'Файл не поместился на этом устройстве. Освободите место и попробуйте ещё раз.',
  file_without_readers:
    '🔒 В группе нет получателей OMEMO для файла (нужны real JID членов). Открытым текстом не шлём.',
  file_not_sealed: '🔒 Не удалось зашифровать файл. Не отправляем открытую ссылку.',
  file_not_fetched: '{}',
  file_not_opened: '{}',

  stickers_not_kept:
    'Стикеры не поместились на этом устройстве. Освободите место и попробуйте ещё раз.',
  stickers_missing:
    'Скачалось только {} стикеров, поэтому прежний пак остался как был. Попробуйте ещё раз, когда связь станет лучше.',
  sticker_pack_unnamed: 'Не распознал пак. Нужна ссылка t.me/addstickers/… или короткое имя пака.',
  sticker_pack_unfetched: 'Не удалось скачать ни одного стикера из пака (сеть или формат).',
  telegram_without_token: 'Нет токена бота для стикеров. Укажи его в Параметры → Общие.',
  telegram_refused: '{}',

  keys_not_saved: 'Не удалось сохранить ключи. Проверьте, есть ли место на диске.',
  keys_unreadable: 'Не удалось открыть ключи шифрования. Сообщения сохранены, отправка защищена.',
  keys_in_other_tab: 'Шифрование открыто в другой вкладке. Закройте её и вернитесь сюда.',
  keys_without_lock:
    'Браузер не поддерживает защищённое хранилище. Откройте приложение или другой браузер.',
  keys_undecided: 'Не выбрано, восстановить переписку или это новое устройство',
  keys_not_ready: 'OMEMO не готов (включите 🔒 или перезайдите).',

  not_sealed: '🔒 Не удалось зашифровать. Сообщение не отправлено открытым текстом.',
  not_sealed_for_any: 'OMEMO: не удалось зашифровать ни для одного устройства.',
  not_sealed_for_person:
    'Не удалось зашифровать для устройств собеседника. Попробуйте ещё раз через минуту.',
  not_sealed_for_all:
    'Не удалось защитить сообщение для каждого участника. Повторим после восстановления связи.',
  person_without_devices:
    'У собеседника нет устройств OMEMO (или он офлайн). Откройте чат на его телефоне или в Orvanta с OMEMO.',
  group_without_devices:
    'В группе нет участников с OMEMO (нужны real JID в группе). Сообщение не отправлено открытым текстом.',
  member_devices_unread:
    'Список устройств участника группы не прочитан: {}. Сообщение не отправлено.',
  no_trusted_devices:
    'Нет доверенных устройств собеседника. Параметры → Шифрование: включите «Слепое доверие» или отметьте устройство как «Проверено».',
  trust_changed: 'Доверие к устройству изменилось. Сообщение осталось на устройстве.',
  no_session:
    'Не удалось установить OMEMO-сессию. {}Попросите собеседника написать первым или обновите ключи (Шифрование → Опубликовать ключи).',
  no_own_session:
    'Избранное: не удалось подготовить OMEMO для своих устройств. Параметры → Шифрование → Опубликовать ключи, затем попробуйте снова.',
  no_session_for_all:
    'Не удалось подготовить шифрование для каждого участника. Сообщение осталось на устройстве.',

  session_not_built:
    'Не удалось построить сессии: {}. Попросите собеседника перезапустить клиент и проверить, что OMEMO включён.',
  devices_to_compare:
    'Устройства собеседника ждут проверки. Сверьте их отпечатки: «Устройства OMEMO».',
  bundle_missing: 'bundle не получен с сервера',
  device_key_changed: 'Ключ устройства изменился. Отправка приостановлена.',
  device_untrusted: 'Нет доверия к устройству',
  device_key_to_confirm:
    'Ключ устройства изменился. Подтвердите личность собеседника на другом устройстве.',
  device_key_unseen: 'Сначала загрузите отпечаток устройства.',
  devices_unread: 'Список устройств не прочитан. Проверьте связь и попробуйте ещё раз.',
  this_device_stays: 'Нельзя удалить это устройство из списка',

  control_impossible: 'Не удалось защитить действие',
  control_not_sealed: 'Не удалось защитить действие – открытые данные не отправлены',
  control_too_long: 'Слишком большое защищённое действие',
  session_changed: 'Сеанс сменился',
  cabin_unknown: 'Не удалось проверить каюту',
  cabin_not_entered: 'Проверяем участников каюты',
  recipient_unknown: 'Не удалось проверить получателя',
  members_unknown: 'Проверяем участников {} – повторите действие через несколько секунд',
  members_unapproved: 'В {} ещё нет проверенных получателей',
  call_running: 'Звонок уже идёт',
  microphone_unanswered: 'Нет ответа на запрос микрофона. Разрешите доступ и позвоните снова',
  camera_not_opened: '{}',
  video_unsupported: 'У собеседника видео не поддерживается',
  call_not_sealed: 'Не удалось защитить звонок – открытые данные не отправлены',
  call_needs_update: 'Для защищённого звонка обновите приложение на обоих устройствах',
  call_member_unknown: 'Не удалось проверить участника каюты – звонок не отправлен',
  call_without_session: 'Нет защищённого сеанса звонка',

  backup_password_short: 'Пароль бэкапа короче 8 символов',
  backup_password_missing: 'Нет пароля',
  backup_without_own_key: 'На этом устройстве ещё нет ключа шифрования',
  backup_unchecked: 'Проверка бэкапа не прошла',
  backup_history_unread: 'Часть переписки сейчас не читается с диска. Попробуйте чуть позже.',
  backup_not_saved: 'Не удалось сохранить файл',
  backup_not_chosen: 'Файл не выбран',
  backup_not_read: 'Не прочитался файл',
  backup_foreign_file: 'Это не файл переезда Orvanta',
  backup_without_account: 'В файле нет аккаунта',
  backup_malformed: 'Не тот формат бэкапа',
  backup_not_opened: 'Неверный пароль или файл битый',
  backup_without_key: 'В файле нет ключа устройства',
  backup_of_other_account: 'Файл от {}. Сначала тот же аккаунт.',
  backup_account_changed: 'Аккаунт сменился во время восстановления. История не перенесена.',

  transfer_code_unread: 'Код не распознан. Скопируйте его целиком на новом устройстве.',
  transfer_logged_out: 'Не подключены к серверу',
  transfer_empty: 'История пуста – переносить нечего',
  transfer_too_large: 'Архив {}. Перенесите историю файлом: «Сохранить переезд».',
  transfer_no_line: 'Нет соединения XMPP',
  transfer_expired: 'Время ожидания вышло. Покажите код заново и повторите перенос.',
  transfer_incomplete: 'В сообщении переноса не хватает полей.',
  transfer_changed: 'Хеш архива не сошёлся – файл повреждён или подменён',
  transfer_not_opened: 'Архив не открылся: он зашифрован для другого кода. Покажите код заново.',
  transfer_unknown_format: 'Неизвестный формат архива',
  transfer_account_changed: 'Аккаунт сменился во время переноса. История не перенесена.',

  not_in_room: '{}',
  room_untitled: 'Укажите название',
  too_many_channels: 'Лимит: не больше {} канала',
  too_many_groups: 'Лимит: не больше {} чатов/групп',
  members_to_approve: 'Проверьте участников защищённой комнаты перед отправкой',
  members_unchecked: 'Не удалось проверить участников',
  members_not_saved: 'Список участников не сохранился',
  members_changed: 'Список участников изменился. Проверьте комнату перед отправкой.',
  members_not_yours: 'Менять состав участников могут владелец и админы',
} as const;

/**
 * Answers for every thrown value that isn't a Failure, such as a TypeError or a bare string. It
 * stays outside the table, so it has no code and nobody can throw it on purpose as a Failure.
 */
const UNEXPLAINED = 'Не получилось. Попробуйте ещё раз чуть позже.';

/**
 * Derived from the table, so a new entry is at once a valid code, and renaming or removing one
 * makes the compiler complain wherever the old name is still written. The type says nothing about
 * gaps: a code whose sentence contains "{}" is accepted without a detail too, so whoever throws
 * has to know which sentences need one.
 */
export type FailureCode = keyof typeof WORDS;

/** A failure that people may hear of, in the words that its code stands for. */
export class Failure extends Error {
  /**
   * The code and the detail stay on the error as fields, because errorText builds the sentence
   * from them; the message is only handed on to Error. For example, new
   * Failure('too_many_channels', '3') gets the message "Лимит: не больше 3 канала". A third
   * argument replaces that message and leaves the shown sentence as it was. Defaults are worked
   * out from left to right, which is why the message can use the two parameters before it.
   */
  constructor(
    readonly code: FailureCode,
    readonly detail = '',
    /** For the log. */
    message = wordsOf(code, detail),
  ) {
    // The name of the error isn't changed, so String(error) begins with "Error" and not with the
    // class. Code that must tell failures apart should compare the code field, since the message
    // may be any text that the thrower chose.
    super(message);
  }
}

/** What to show of anything that was thrown. What nobody has words for goes to the log. */
export function errorText(error: unknown): string {
  // Built anew from code and detail and not taken from the message, which may hold words meant for
  // the log. Nothing is logged on this path, so a caller that wants a trace has to leave one
  // itself. The test needs the class: a Failure that was turned into a string or a plain Error on
  // its way gets the general sentence.
  if (error instanceof Failure) return wordsOf(error.code, error.detail);
  // The caller gets back only a sentence, so what was really thrown has to be written down here.
  // Any value will do, even undefined, and a catch clause can pass on what it got without checking
  // it first.
  appLog.warn('app', 'failure without words', error);
  return UNEXPLAINED;
}

/**
 * An empty detail closes the gap with nothing. For a code whose whole sentence is "{}", such as
 * file_not_sent, the result is then an empty text, so those codes need a detail that reads as a
 * sentence by itself.
 */
function wordsOf(code: FailureCode, detail: string): string {
  // The replacement is a function because replace gives "$" sequences in a plain string a special
  // meaning: a detail containing "$&" would put "{}" back into the sentence. A function's result
  // goes in unchanged. Only the first "{}" is filled, so a second one in a sentence would be shown
  // as it stands. No spaces are added either: in no_session the next word follows the gap
  // directly, so a detail there must end with its own space. Where the sentence has no gap, the
  // detail isn't shown.
  return WORDS[code].replace('{}', () => detail);
}
