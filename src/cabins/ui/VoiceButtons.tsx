import { useEffect } from 'react';
import { roomCallManager, useRoomCall } from '../../calls/group/manager';
import { IconButton } from '../../kit/IconButton';
import { cabinDirectory } from '../directory/directory';
import { musicRoomManager } from '../session/manager';
import type { OpenCabin } from '../session/state';
import { attempt } from './attempt';
import { deafenLabel, micButtonTitle, micStateLabel } from './cabin-texts';
import { pttHandlers, stopTalking } from './push-to-talk';
import './VoiceButtons.css';

interface VoiceButtonProps {
  cabin: OpenCabin;
  /** What stands below the picture, where there is room for words. */
  hasCaption?: boolean;
}

export function CabinMicrophone({ cabin, hasCaption }: VoiceButtonProps) {
  const isOn = useRoomCall(({ call }) => call?.room === cabin.room && call.micOn);
  const isPushToTalk = cabin.isPushToTalk && cabin.voice === 'on';
  const microphone = { isOn, isPushToTalk };
  // The button may go while it is held.
  useEffect(() => (isPushToTalk ? stopTalking : undefined), [isPushToTalk]);
  return (
    <IconButton
      className={isOn ? 'cabin-voice-button' : 'cabin-voice-button off'}
      icon={isOn ? 'mic' : 'mic-off'}
      title={micButtonTitle(microphone)}
      aria-label={isPushToTalk ? 'Рация' : 'Микрофон'}
      aria-pressed={isOn}
      {...(isPushToTalk ? pttHandlers() : { onClick: () => musicRoomManager.setMicOn(!isOn) })}
    >
      {hasCaption && <small>{micStateLabel(microphone)}</small>}
    </IconButton>
  );
}

export function CabinSound({ cabin: { isDeafened }, hasCaption }: VoiceButtonProps) {
  return (
    <IconButton
      className={isDeafened ? 'cabin-voice-button off' : 'cabin-voice-button'}
      icon={isDeafened ? 'headphones-off' : 'headphones'}
      title={deafenLabel(isDeafened)}
      aria-label="Звук каюты"
      aria-pressed={!isDeafened}
      onClick={() => musicRoomManager.setDeafened(!isDeafened)}
    >
      {hasCaption && <small>{isDeafened ? 'без звука' : 'звук'}</small>}
    </IconButton>
  );
}

/** What the others see, and the way to the other camera of a phone. */
export function CabinCamera() {
  const isOn = useRoomCall(({ call }) => Boolean(call?.ownPicture));
  return (
    <>
      <IconButton
        className="cabin-voice-button seen"
        icon="video"
        title="Камера"
        aria-pressed={isOn}
        onClick={() => void attempt(() => roomCallManager.setCamera(!isOn))}
      >
        <small>{isOn ? 'вкл' : 'камера'}</small>
      </IconButton>
      {isOn && (
        <IconButton
          className="cabin-voice-button"
          icon="camera-flip"
          title="Фронтальная или тыльная"
          aria-label="Другая камера"
          onClick={() => void attempt(() => roomCallManager.flipCamera())}
        >
          <small>другая</small>
        </IconButton>
      )}
    </>
  );
}

export function LeaveCabin({ hasCaption }: Pick<VoiceButtonProps, 'hasCaption'>) {
  return (
    <IconButton
      className="cabin-voice-button leave"
      icon="phone-off"
      title="Выйти из каюты"
      onClick={() => void attempt(() => cabinDirectory.leave())}
    >
      {hasCaption && <small>Выйти</small>}
    </IconButton>
  );
}
