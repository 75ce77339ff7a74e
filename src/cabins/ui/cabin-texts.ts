import { countOf } from '../../common/text';

/** The help of the screen, and the assistant's answer about it. */
export const CABIN_HELP_TEXT =
  'Тап по каюте – вы в разговоре со всеми, кто там. Назад разговор не рвёт, выйти – красная трубка. Музыка – кнопка с роботом. В списке только свои каюты. Войти в каюту могут только те, кого туда пригласили.';

/** Said where the user is kept out. */
export const HIDDEN_TEXT = 'Кто там, видно изнутри';

export function cabinCountText(count: number): string {
  return countOf(count, 'каюта', 'каюты', 'кают');
}

export function cabinVoiceSummary(inVoice: number, hasHidden: boolean): string {
  if (inVoice > 0) return `${inVoice} в голосе`;
  return hasHidden ? HIDDEN_TEXT : 'Тихо. Тап по каюте – и вы в разговоре';
}

interface Microphone {
  isOn: boolean;
  isPushToTalk: boolean;
}

export function micStateLabel({ isOn, isPushToTalk }: Microphone): string {
  if (isPushToTalk) return isOn ? 'говорю' : 'рация';
  return isOn ? 'микрофон' : 'без микрофона';
}

export function micButtonTitle({ isOn, isPushToTalk }: Microphone): string {
  if (isPushToTalk) return 'Держите, чтобы говорить';
  return isOn ? 'Выключить микрофон' : 'Включить микрофон';
}

export function deafenLabel(isDeafened: boolean): string {
  return isDeafened ? 'Снова слышать каюту' : 'Не слышать каюту';
}
