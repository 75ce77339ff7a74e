import { Button } from '../../kit/Button';
import { setDeskControl, shareMonitor } from '../desk-actions';
import { useDeskState } from '../state';
import { DeskFileButton } from './DeskFileButton';
import { DeskMonitors } from './DeskMonitors';
import { DeskPicture } from './DeskPicture';
import './OwnScreenTools.css';

/** Whoever is visited decides what is seen, and whether it may be moved. */
export function OwnScreenTools() {
  const isShown = useDeskState((desk) => desk.watching !== '');
  const hasMonitors = useDeskState((desk) => desk.monitors.length > 0);
  return (
    <div className="own-screen">
      {isShown && <DeskPicture isOwn />}
      <div className="link-actions">
        {!hasMonitors && <p>Мониторы появятся, когда канал откроется.</p>}
        <DeskMonitors onChoose={(id) => void shareMonitor(id)} />
        {isShown && <ControlButton />}
        <DeskFileButton />
      </div>
    </div>
  );
}

function ControlButton() {
  const control = useDeskState((desk) => desk.control);
  const isAllowed = control !== 'off';
  return (
    <Button
      icon={isAllowed ? 'lock' : 'unlock'}
      kind={isAllowed ? 'danger' : 'primary'}
      aria-busy={control === 'waiting'}
      onClick={() => void setDeskControl(!isAllowed)}
    >
      {isAllowed ? 'Запретить управление' : 'Разрешить управление'}
    </Button>
  );
}
