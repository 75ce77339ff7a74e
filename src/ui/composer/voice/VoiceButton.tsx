import { type PointerEvent, useEffect, useRef } from 'react';
import type { BareJid } from '../../../common/jid';
import { IconButton } from '../../../kit/IconButton';
import { removeToast, showToast } from '../../../kit/toast';
import { hapticHeavy, hapticLight, hapticMedium } from '../../../platform/haptics';
import { returnToComposer } from '../../parts/focus';
import { useNavigation } from '../../parts/navigation';
import { requestVideoNote } from '../../video-notes/VideoNoteButton';
import { useVoice } from './recorder';

const HOLD_MS = 300;
/** So far the pointer goes before something happens without its release. */
const FAR_PX = 70;
/** So far it has gone when its release means something else than "send". */
const NEAR_PX = 35;

const TITLE =
  'Голосовое: клик – записать, второй клик – отправить · зажать – говорить, отпустить – отправить · влево – отмена · вверх – замок';
const PHONE_TITLE = 'Голосовое: тап – переключить на каку, зажать – записать';
const PHONE_FILM_TITLE = 'Кака: тап – переключить на голос, зажать – записать';

const HOLD_TO_SPEAK = 'Держите микрофон и говорите. Отпустите – голосовое уйдёт.';
const HOLD_TO_FILM =
  'Теперь эта кнопка открывает камеру для короткого видео: держите её. Для голоса коснитесь ещё раз, а потом держите.';

/** What the release of the held button would do, and how far the pointer has gone. */
export interface Hold {
  aim: 'send' | 'cancel' | 'lock';
  leftPx: number;
  upPx: number;
}

interface VoiceButtonProps {
  to: BareJid;
  onHold: (hold: Hold) => void;
}

/**
 * Records while it is held, or from one click to the next. On a phone a tap chooses between voice
 * and video notes instead.
 */
export function VoiceButton({ to, onHold }: VoiceButtonProps) {
  const isPhone = useNavigation((navigation) => navigation.isPhone);
  const films = useVoice((voice) => voice.films) && isPhone;
  const isRecording = useVoice(({ take }) => take !== null);
  const isLocked = useVoice(({ take }) => take?.isLocked ?? false);
  const press = useRef<{ pointerId: number; x: number; y: number } | null>(null);
  const holdTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** The press was long, so the click that it ends with is none. */
  const wasHeld = useRef(false);
  useEffect(() => () => clearTimeout(holdTimer.current), []);

  function begin(event: PointerEvent): void {
    if (event.button !== 0) return;
    wasHeld.current = false;
    // What is running without a hand on the button is sent by a click, however long that takes.
    if (useVoice.getState().take) return;
    press.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY };
    event.currentTarget.setPointerCapture(event.pointerId);
    onHold({ aim: 'send', leftPx: 0, upPx: 0 });
    holdTimer.current = setTimeout(() => {
      wasHeld.current = true;
      hapticMedium();
      if (films) {
        // It would lie over the recorder's title.
        removeToast('hold');
        requestVideoNote();
      } else void useVoice.getState().start(to, false);
    }, HOLD_MS);
  }

  function move(event: PointerEvent): void {
    const hold = holdOf(event);
    if (!hold || !isHeld()) return;
    const isFar = hold.upPx >= FAR_PX || hold.leftPx >= FAR_PX;
    if (isFar) finish(event, hold);
    else onHold(hold);
  }

  function release(event: PointerEvent): void {
    const hold = holdOf(event);
    if (!hold) return;
    clearTimeout(holdTimer.current);
    if (isHeld()) finish(event, hold);
    press.current = null;
  }

  function finish({ currentTarget, pointerId }: PointerEvent, { aim }: Hold): void {
    const { lock, send, drop } = useVoice.getState();
    press.current = null;
    if (aim === 'lock') {
      lock();
      currentTarget.releasePointerCapture(pointerId);
      hapticLight();
      return;
    }
    if (aim === 'send') void send();
    else {
      drop();
      hapticHeavy();
    }
    returnToComposer();
  }

  function holdOf({ pointerId, clientX, clientY }: PointerEvent): Hold | null {
    const start = press.current;
    if (start?.pointerId !== pointerId) return null;
    const leftPx = start.x - clientX;
    const upPx = start.y - clientY;
    const aim = upPx >= NEAR_PX ? 'lock' : leftPx >= NEAR_PX ? 'cancel' : 'send';
    return { aim, leftPx, upPx };
  }

  function click(isByKey: boolean): void {
    const isOver = wasHeld.current && !isByKey;
    wasHeld.current = false;
    if (isOver) return;
    const { take, start, send, switchToFilms } = useVoice.getState();
    if (take) {
      void send();
      returnToComposer();
    } else if (isPhone && !isByKey) {
      switchToFilms(!films);
      // A finger sees no tooltip, and no icon says that it has to stay.
      showToast(films ? HOLD_TO_SPEAK : HOLD_TO_FILM, { topic: 'hold' });
      hapticLight();
    } else if (films) requestVideoNote();
    else void start(to, true);
  }
  const idleTitle = films ? PHONE_FILM_TITLE : isPhone ? PHONE_TITLE : TITLE;
  const idleLabel = films ? 'Записать каку' : 'Записать голосовое';

  return (
    <IconButton
      className="voice-button"
      icon={isLocked ? 'send' : films ? 'poop' : 'mic'}
      kind={isRecording ? 'primary' : 'plain'}
      title={isRecording ? 'Отправить' : idleTitle}
      aria-label={isRecording ? 'Отправить голосовое' : idleLabel}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
      // What has opened under the finger must not take its release for a press.
      onTouchEnd={(event) => wasHeld.current && event.cancelable && event.preventDefault()}
      onClick={({ detail }) => click(detail === 0)}
      // A key that stays down would click again and again.
      onKeyDown={(event) => event.repeat && event.preventDefault()}
      onContextMenu={(event) => event.preventDefault()}
    />
  );
}

/** A recording runs that ends with the press. */
function isHeld(): boolean {
  const { take } = useVoice.getState();
  return take !== null && !take.isLocked;
}
