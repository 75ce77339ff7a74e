import { IconButton } from '../../kit/IconButton';
import { useCabinRow } from '../directory/rows';
import { useScreens } from '../screen/state';
import { musicRoomManager } from '../session/manager';
import { type OpenCabin, useOpenCabin } from '../session/state';
import { CabinMicrophone, CabinSound, LeaveCabin } from './VoiceButtons';
import './RailCallWidget.css';

/** The open cabin in the navigation, wherever the user is. */
export function RailCallWidget({ onOpenCabin }: { onOpenCabin: () => void }) {
  const cabin = useOpenCabin((open) => open.cabin);
  return cabin && <CabinBlock cabin={cabin} onOpenCabin={onOpenCabin} />;
}

function CabinBlock({ cabin, onOpenCabin }: { cabin: OpenCabin; onOpenCabin: () => void }) {
  const { name } = useCabinRow(cabin.room);
  const isSharing = useScreens((screens) => screens.isSharing);
  return (
    <div className="rail-cabin" role="toolbar" aria-label="Каюта">
      <button
        type="button"
        className={cabin.notice ? 'rail-cabin-name noted' : 'rail-cabin-name'}
        title={cabin.notice ?? 'Открыть каюту'}
        aria-label={[`Открыть каюту «${name}»`, cabin.notice].filter(Boolean).join('. ')}
        onClick={onOpenCabin}
      >
        <i aria-hidden>●</i>
        <span>{name}</span>
      </button>
      {cabin.voice !== 'off' && (
        <>
          <CabinMicrophone cabin={cabin} />
          <CabinSound cabin={cabin} />
        </>
      )}
      {isSharing && (
        <IconButton
          className="cabin-voice-button"
          icon="screen-stop"
          title="Вы показываете экран · Стоп"
          aria-label="Остановить показ экрана"
          onClick={() => musicRoomManager.screens?.stopSharing()}
        />
      )}
      <LeaveCabin />
    </div>
  );
}
