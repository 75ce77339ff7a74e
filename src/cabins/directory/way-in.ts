import type { BareJid } from '../../common/jid';
import { showPrompt } from '../../kit/prompt';
import { showError, showToast } from '../../kit/toast';
import { type Absence, isForGood } from '../../messaging/rooms/standing';
import { Failure } from '../../platform/failure';
import { sessionGuard } from '../../session/guard';
import { musicRoomManager } from '../session/manager';
import { forgetCabin } from './forget';
import { cabinName } from './names';
import { enterCabin, isCabinPin } from './rooms';
import { useWayIn } from './state';

const NOT_ENTERED = 'Войти в каюту не получилось. Попробуйте ещё раз.';
const FOR_NOW: Partial<Record<Absence, string>> = {
  full: 'В каюте нет свободных мест.',
  nick: 'Ваше имя в каюте занято.',
};

/**
 * Enters a cabin and opens it, with a PIN that the user has just typed, or without. false when the
 * room doesn't let the user in, and has said why, or when the user went elsewhere meanwhile.
 */
export async function comeIn(room: BareJid, pin?: string): Promise<boolean> {
  const guard = sessionGuard();
  const isWanted = () => guard.sameAccount() && useWayIn.getState().room === room;
  useWayIn.setState({ room });
  try {
    const answer = await enterCabin(room, pin);
    if (!isWanted()) return false;
    if (pin && answer === 'password') showToast('Этот пинкод не подошёл');
    if (answer === 'in') musicRoomManager.open(room);
    else turnAway(room, answer);
    return answer === 'in';
  } catch (error) {
    if (isWanted()) throw error;
    return false;
  } finally {
    if (isWanted()) useWayIn.setState({ room: null });
  }
}

/** Says why the user can't come in, and asks for the PIN where that would help. */
export function turnAway(room: BareJid, why: Absence): void {
  const name = cabinName(room);
  if (why === 'password') {
    askPin(room);
  } else if (isForGood(why)) {
    void forgetCabin(room);
    showToast(why === 'deleted' ? `Каюту «${name}» удалили` : `В каюту «${name}» вас не звали`);
  } else {
    throw new Failure('cabin_closed_now', FOR_NOW[why] ?? NOT_ENTERED);
  }
}

function askPin(room: BareJid): void {
  const { sameAccount } = sessionGuard();
  showPrompt({
    title: `Пинкод каюты «${cabinName(room)}»`,
    placeholder: '4 цифры',
    submitLabel: 'Войти',
    onSubmit(pin) {
      if (!sameAccount()) return;
      if (isCabinPin(pin)) comeIn(room, pin).catch(showError);
      else showError(new Failure('cabin_pin_malformed'));
    },
  });
}
