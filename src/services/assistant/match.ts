import type { AssistantPrefs } from '../../platform/assistant-prefs';
import { SUPPORT_CHAT_URL } from '../../platform/build';
import {
  HELP_TOPICS,
  type HelpTopic,
  SMALL_LETTERS,
  SMALL_LETTERS_ANSWER,
  SPECIAL_TOPICS,
} from './knowledge';

type Humor = AssistantPrefs['humor'];

export const HUMOR_LINES: Readonly<Record<Humor, readonly string[]>> = {
  none: [],
  soft: [
    'Я маленький, зато помощь у меня с большой орбиты.',
    'Орввв. Припарковал для вас немного уюта.',
    'Всё получится. Даже у орвант бывают дни без сигнала.',
  ],
  playful: [
    'Мой план захвата мира отменён: вы опять выбрали красивый цвет.',
    'У меня две антенны: одна ловит сигнал, вторая – ваше настроение.',
    'Обещаю не прятать настройки. Почти. Они у меня в кармане.',
  ],
  dark: [
    'Мой старый жёсткий диск ушёл в лучший мир. Резервной копии мира не было.',
    'Здесь покоится баг. Не перезагружайте – он спит чутко.',
    'Сервер сказал: «Я бессмертен». Электрик улыбнулся.',
  ],
};

const PRIVACY_ANSWER =
  'Я помогаю по справке приложения. Доступа к паролям, ключам и перепискам у меня нет.';
const PASSWORD_ANSWER = SUPPORT_CHAT_URL
  ? 'Паролей я не знаю и менять их не умею. Новый задаст тот, кто выдал вам логин, а если его не найти, поможет поддержка.'
  : 'Паролей я не знаю и менять их не умею. Новый задаст тот, кто выдал вам логин.';
const NO_JOKES_ANSWER = 'Сейчас выбран режим «Только по делу». Изменить – во вкладке «Характер».';
const VOICE_ANSWER = 'Мой голос – во вкладке «Звук»: тембр, громкость или тишина.';
const NO_MATCH_ANSWER =
  'Этого в моей справке нет. Выберите тему ниже – покажу, что знаю, и открою нужный раздел.';

const SECRETS = [
  ...['секрет', 'тайн', 'парол', 'исходник'],
  ...['переписку друг', 'переписку чуж', 'переписки друг', 'переписки чуж'],
];
const JOKES = ['шут', 'пошут', 'юмор', 'анекдот'];
const VOICE = ['твой голос', 'громк', 'голос орв', 'звук орв', 'орв'];
const PASSWORD = [
  ...['забыл', 'не помн', 'помен', 'памен', 'смен', 'измен', 'сброс', 'восстан', 'потер'],
  ...['новый парол', 'другой парол'],
];
/** Nobody who asks about these is in the mood. */
const SERIOUS = ['оплат', 'деньг', 'опасн', 'потер', 'ошиб', 'безопас', 'удал', 'не работает'];

export interface HelpAnswer {
  text: string;
  /** Where it leads. */
  topic?: HelpTopic;
  aside?: string;
}

export interface HelpOptions {
  humor: Humor;
  /** Chooses the joke; raise it with each answer. */
  counter: number;
  /** Whose screens are there. */
  topics: readonly HelpTopic[];
}

export function jokeLine(humor: Humor, counter: number): string | undefined {
  const lines = HUMOR_LINES[humor];
  return lines[counter % lines.length];
}

/** What the built-in help says to a question; null to none. Nothing is sent anywhere. */
export function matchHelpAnswer(question: string, options: HelpOptions): HelpAnswer | null {
  const { humor, counter, topics } = options;
  const words = plain(question);
  if (!words.trim()) return null;
  const has = (beginnings: readonly string[]) => beginnings.some((start) => begins(words, start));
  const joke = jokeLine(humor, counter);
  if (has(['парол']) && has(PASSWORD)) return { text: PASSWORD_ANSWER };
  if (has(SECRETS)) return { text: PRIVACY_ANSWER };
  if (has(JOKES)) return { text: joke ?? NO_JOKES_ANSWER };
  if (has(SMALL_LETTERS)) return { text: SMALL_LETTERS_ANSWER };
  const special = SPECIAL_TOPICS.find(({ keywords }) => has(keywords));
  if (special) return { text: special.answer, topic: special };
  if (has(VOICE)) return { text: VOICE_ANSWER };

  let best: HelpTopic | undefined;
  let bestScore = 0;
  const isThere = ({ id }: HelpTopic) => topics.some((topic) => topic.id === id);
  // All topics take part: a question about something else isn't answered by the next best.
  for (const topic of HELP_TOPICS) {
    const score = topic.keywords.filter((keyword) => begins(words, keyword)).length;
    const isBetter = score === bestScore && best && !isThere(best) && isThere(topic);
    if (score > bestScore || isBetter) [best, bestScore] = [topic, score];
  }
  const topic = topics.find(({ id }) => id === best?.id);
  if (!topic) return { text: NO_MATCH_ANSWER };
  const isSerious = topic.factual || has(SERIOUS);
  return { text: topic.answer, topic, ...(joke && !isSerious && { aside: joke }) };
}

/** Lower case, one blank before each word, and no difference between "е" and "ё". */
function plain(text: string): string {
  const words =
    text
      .toLocaleLowerCase('ru')
      .replaceAll('ё', 'е')
      .match(/[\p{L}\p{N}]+/gu) ?? [];
  return words.map((word) => ` ${word}`).join('');
}

/** In the middle of a word a keyword is chance: there is a key in "включить". */
function begins(words: string, start: string): boolean {
  return `${words} `.includes(` ${start}`);
}
