/*
 * Gathers the controls for the user's voice, headphones, camera and screen. Connection explains
 * where the voice goes, Microphone starts and stops speech, and Switches handles the rest. The
 * components share no props: each reads the stores for itself and calls the voice functions, whose
 * effect comes back as changed state. Actions that can be refused go through report, while the
 * ones that stop something are called directly.
 */
import { useEffect, useState } from 'react';
import { ScreenPicker } from '../../calls/ui/screen/ScreenPicker';
import { Button } from '../../kit/Button';
import { ToggleRow } from '../../kit/SettingsRow';
import { loadScreenSources, startCamera, startScreenShare } from '../absent';
import { unlockSound } from '../apply';
import {
  releaseMic,
  setDeafened,
  setOpenMic,
  startTalking,
  stopCamera,
  stopScreenShare,
  stopTalking,
  switchCamera,
} from '../voice';
import { Card } from './Card';
import { clearReport, report } from './report';
import { useRooms, useRoomsMedia } from './use-rooms';
import { VoiceSettingsPanel } from './VoiceSettingsPanel';
import './VoiceCard.css';

/** What the others hear and see of the user. */
export function VoiceCard() {
  // The release button depends on mic and not on being on air, so the microphone can be let go
  // between two talks as well.
  const { openMic, mic } = useRooms('openMic', 'mic');
  return (
    <Card title="Рация и экран" className="rooms-voice">
      <Connection />
      <Microphone />
      <div className="rooms-switches">
        {mic !== 'off' && (
          <Button icon="mic-off" onClick={releaseMic}>
            Отпустить микрофон
          </Button>
        )}
        <Switches />
      </div>
      <ToggleRow title="Открытый микрофон вместо рации" checked={openMic} onChange={setOpenMic} />
      <details>
        <summary>Настройки голоса и камеры</summary>
        <VoiceSettingsPanel />
      </details>
    </Card>
  );
}

function Connection() {
  const { link } = useRooms('link');
  const { connected, audioBlocked } = useRoomsMedia('connected', 'audioBlocked');
  // Tells a voice that is still on its way from one that won't come: a livekit link that is
  // connected, while the media isn't yet, shows "Подключаем голос каюты…". Once connected is true
  // this value no longer matters, so exactly one of the three notes appears.
  const isConnecting = link.mode === 'livekit' && link.status === 'connected';
  return (
    <>
      <p className="rooms-note">
        {connected && 'Голос идёт всем в каюте через сервер Dezad.'}
        {!connected && isConnecting && 'Подключаем голос каюты…'}
        {!connected &&
          !isConnecting &&
          'Без сервера голос не передаётся: вы слышите только уровень своего микрофона.'}
      </p>
      {audioBlocked && (
        <Button kind="primary" icon="speaker" onClick={unlockSound}>
          Включить звук собеседников
        </Button>
      )}
    </>
  );
}

function Microphone() {
  // The level is a fraction that the meter shows out of 100: 0.42 becomes 42.
  const { participants, openMic, micLevel } = useRooms('participants', 'openMic', 'micLevel');
  // Taken from the user's own entry among the participants, not from the press, so the button
  // doesn't claim to be on air when startTalking was refused.
  const isOnAir = participants.some((person) => person.self && person.onAir);
  const start = () => void report(startTalking());
  // The button may go while it is held.
  useEffect(() => stopTalking, []);
  // With an open microphone one click starts and the next releases it. Otherwise speech lasts as
  // long as the hold, and a hold can end in several ways: the pointer is lifted, slides off or is
  // cancelled, or the button loses focus. Each of them has to stop the talk, or the microphone
  // would stay on. A held Space sends keydown again and again, so repeats are ignored and start
  // runs once per hold.
  return (
    <>
      {openMic ? (
        <Button
          kind={isOnAir ? 'primary' : 'plain'}
          icon={isOnAir ? 'mic' : 'mic-off'}
          className="rooms-talk"
          onClick={isOnAir ? releaseMic : start}
        >
          {isOnAir ? 'Выключить микрофон' : 'Включить микрофон'}
        </Button>
      ) : (
        <Button
          kind={isOnAir ? 'primary' : 'plain'}
          icon="mic"
          className="rooms-talk"
          aria-pressed={isOnAir}
          onPointerDown={start}
          onPointerUp={stopTalking}
          onPointerLeave={stopTalking}
          onPointerCancel={stopTalking}
          onBlur={stopTalking}
          onKeyDown={({ code, repeat }) => code === 'Space' && !repeat && start()}
          onKeyUp={({ code }) => code === 'Space' && stopTalking()}
          // A long press would ask for a menu.
          onContextMenu={(event) => event.preventDefault()}
        >
          {isOnAir ? 'Говорите…' : 'Зажмите, чтобы говорить'}
        </Button>
      )}
      <meter aria-label="Уровень микрофона" max={100} value={Math.round(micLevel * 100)} />
    </>
  );
}

function Switches() {
  const { deafened, cameraOn, screenOn } = useRooms('deafened', 'cameraOn', 'screenOn');
  // Only says that the picker is open. Whether a screen is shared is screenOn from the store.
  const [isPicking, setPicking] = useState(false);
  return (
    <>
      <Button
        icon={deafened ? 'headphones-off' : 'headphones'}
        aria-pressed={deafened}
        onClick={() => {
          // A refusal may have asked for it.
          clearReport();
          setDeafened(!deafened);
        }}
      >
        {deafened ? 'Наушники выкл.' : 'Выключить наушники'}
      </Button>
      <Button
        icon="video"
        aria-pressed={cameraOn}
        onClick={() => (cameraOn ? stopCamera() : void report(startCamera()))}
      >
        {cameraOn ? 'Выключить камеру' : 'Включить камеру'}
      </Button>
      {cameraOn && (
        <Button icon="camera-flip" onClick={() => void report(switchCamera())}>
          Сменить камеру
        </Button>
      )}
      <Button
        icon={screenOn ? 'screen-stop' : 'screen-share'}
        aria-pressed={screenOn}
        onClick={() => {
          // On a phone an old refusal would cover the buttons of the picker.
          clearReport();
          // Stopping takes effect at once, but starting needs a choice first, so this click merely
          // opens the picker.
          if (screenOn) stopScreenShare();
          else setPicking(true);
        }}
      >
        {screenOn ? 'Остановить трансляцию' : 'Показать экран'}
      </Button>
      {isPicking && (
        <ScreenPicker
          loadSources={loadScreenSources}
          onStart={(choice) => {
            // The picker closes without waiting for the share, so a refusal is told by report and
            // not inside the picker. To try again the user opens it anew.
            setPicking(false);
            void report(startScreenShare(choice));
          }}
          onClose={() => setPicking(false)}
        />
      )}
    </>
  );
}
