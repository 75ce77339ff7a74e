import { countOf } from '../../common/text';

/** The help of the screen, and the assistant's answer about it. */
export const CABIN_HELP_TEXT =
  'Тап по каюте – вы в разговоре со всеми, кто там. Назад разговор не рвёт, выйти – красная трубка. Музыка – кнопка с роботом. В списке только свои каюты. Войти в каюту могут только те, кого туда пригласили.';

export function cabinCountText(count: number): string {
  return countOf(count, 'каюта', 'каюты', 'кают');
}

export function cabinVoiceSummary(inVoice: number): string {
  return inVoice > 0 ? `${inVoice} в голосе` : 'Тихо. Тап по каюте – и вы в разговоре';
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
