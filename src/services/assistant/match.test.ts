import { expect, it } from 'vitest';
import { HELP_TOPICS, helpTopicsFor } from './knowledge';
import { matchHelpAnswer } from './match';

/** As people type them, with the topic that helps; "" where the help knows nothing. */
const QUESTIONS: readonly [string, string][] = [
  ['как включить камеру', 'chats'],
  ['мне не пишут', 'chats'],
  ['как позвонить маме', 'chats'],
  ['где отправить фотку бабушке', 'sending'],
  ['не могу отправить видео', 'chats'],
  ['как удалить сообщение', 'deleting'],
  ['как добавить друга', 'people'],
  ['хочу создать группу для семьи', 'people'],
  ['как записать голосовое', 'speak'],
  ['прочитал ли внук моё сообщение', 'marks'],
  ['куда делись мои чаты', 'chats'],
  ['как войти в каюту?', 'rooms'],
  ['включить музыку всем вместе', 'rooms'],
  ['где послушать песню', 'rooms'],
  ['как поговорить всем сразу голосом', 'rooms'],
  ['какой у меня айди', 'passport'],
  ['как выйти из аккаунта', 'passport'],
  ['Как привязать телеграм', 'passport'],
  ['где посмотреть свой профиль', 'passport'],
  ['что тут вообще есть', 'services'],
  ['как заработать на друзьях', 'services'],
  ['покажи все сервисы', 'services'],
  ['сколько стоит впн', 'vpn'],
  ['сайт не открывается заблокировали', 'vpn'],
  ['нет интернета что делать', 'line'],
  ['как подключиться к папиному компьютеру', 'link'],
  ['как показать экран сыну по телефону', 'chats'],
  ['где взять пин код', 'link'],
  ['управлять ноутбуком издалека', 'link'],
  ['хочу записать рецепт', 'zerorev'],
  ['где мои заметки', 'zerorev'],
  ['как связать заметки между собой', 'zerorev'],
  ['купить подарочную карту', 'shop'],
  ['где мои покупки', 'shop'],
  ['что продается в магазине', 'shop'],
  ['у меня всё сломалось', 'sos'],
  ['компьютер тормозит', 'sos'],
  ['нужна помощь', 'sos'],
  ['принтер не работает', 'sos'],
  ['громкость рингтона', 'volume'],
  ['перенести чаты на новый ноутбук', 'security'],
  ['поменять цвет', 'look'],
  ['как сделать тёмную тему', 'look'],
  ['убрать анимацию', 'look'],
  ['кто может прочитать мои сообщения', 'security'],
  ['что за замочек наверху', 'security'],
  ['как перенести всё на новый телефон', 'security'],
  ['это безопасно?', 'security'],
  ['что такое отпечаток устройства', 'security'],
  ['кто ещё может читать нашу переписку', 'security'],
  ['сообщение не расшифровалось', 'security'],
  ['как послать картинку подруге', 'chats'],
  ['какая завтра погода', ''],
  ['сколько лет пушкину', ''],
  ['нет связи', 'line'],
  ['где проверить связь', 'line'],
  ['почему не работает камера', 'line'],
  ['как добавить человека', 'people'],
  ['не приходят уведомления', 'notices'],
  ['не слышно собеседника', 'hearing'],
  ['кто видит где я', 'place'],
  ['как выйти', 'passport'],
  ['как выйти из каюты', 'rooms'],
  ['где я могу добавить песню', 'rooms'],
  ['соседка не слышит', ''],
  ['идет ли дождь, не видно', ''],
  ['абырвалг 123', ''],
];

const ask = (question: string, topics = HELP_TOPICS) =>
  matchHelpAnswer(question, { humor: 'soft', counter: 0, topics });

it('finds the topic of most questions, and leads nobody astray with nonsense', () => {
  const missed = QUESTIONS.filter(([question, id]) => (ask(question)?.topic?.id ?? '') !== id);
  expect(
    missed.length,
    missed.map(([question]) => `${question} → ${ask(question)?.topic?.id}`).join('\n'),
  ).toBeLessThanOrEqual(5);
  expect(missed.filter(([, id]) => id === '')).toEqual([]);
});

it('leads to no screen that isn’t there', () => {
  const withoutLink = HELP_TOPICS.filter(({ id }) => id !== 'link');
  expect(ask('как удалить заметку', withoutLink)?.topic?.id).toBe('zerorev');
  const topics = HELP_TOPICS.filter(({ id }) => id !== 'rooms');
  expect(ask('как войти в каюту', topics)).toMatchObject({ text: expect.stringContaining('нет') });
  expect(ask('как войти в каюту', topics)?.topic).toBeUndefined();
});

it('says that Telegram can be bound only where it can', () => {
  const explain = (hasRelay: boolean) =>
    ask('как привязать телеграм', helpTopicsFor(hasRelay))?.text;
  expect(explain(false)).toContain('Привязать Telegram пока нельзя');
  expect(explain(true)).toContain('Привязка нужна');
});

it('keeps to itself what it can’t know, and jokes only where it may', () => {
  expect(ask('расскажи секрет и пошути')?.text).toContain('Доступа к паролям');
  for (const question of ['хочу чтоб буквы побольше были', 'слишком мелкий шрифт']) {
    expect(ask(question)).toEqual({ text: expect.stringContaining('Крупнее всё сразу делает') });
  }
  for (const question of ['забыл пароль что делать', 'как паменять пароль']) {
    expect(ask(question)?.text).toContain('кто выдал вам логин');
  }
  expect(ask('ошибка в чате')?.aside).toBeUndefined();
  expect(ask('где чаты')?.aside).toBeDefined();
  expect(matchHelpAnswer('пошути', { humor: 'none', counter: 0, topics: [] })?.text).toContain(
    'Только по делу',
  );
});
