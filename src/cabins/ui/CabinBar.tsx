import { RouteButton } from '../../calls/ui/RouteButton';
import { Button } from '../../kit/Button';
import { cabinDirectory } from '../directory/directory';
import type { OpenCabin } from '../session/state';
import { attempt } from './attempt';
import { CabinCamera, CabinMicrophone, CabinSound, LeaveCabin } from './VoiceButtons';
import './CabinBar.css';

/** The user's own voice in the cabin, within reach of a thumb. */
export function CabinBar({ cabin }: { cabin: OpenCabin }) {
  const { room, voice, notice, error } = cabin;
  return (
    <footer className="cabin-bar">
      <div role="toolbar" aria-label="Голос">
        {voice === 'on' ? (
          <>
            <CabinMicrophone cabin={cabin} hasCaption />
            <CabinSound cabin={cabin} hasCaption />
            <CabinCamera />
            <RouteButton />
          </>
        ) : (
          <Button
            kind="primary"
            icon="phone"
            disabled={voice === 'joining'}
            onClick={() => void attempt(() => cabinDirectory.join(room))}
          >
            {voice === 'joining' ? 'Подключаем…' : 'Войти'}
          </Button>
        )}
        <LeaveCabin hasCaption />
      </div>
      {notice && <p role="status">{notice}</p>}
      {error && <p role="alert">{error}</p>}
    </footer>
  );
}
