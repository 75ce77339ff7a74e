import { Button } from '../../kit/Button';
import { requestMonitor, setDeskQuality } from '../desk-actions';
import { DESK_QUALITIES, type DeskQuality, useDeskState } from '../state';
import { DeskFileButton } from './DeskFileButton';
import { DeskMicrophone } from './DeskMicrophone';
import { DeskMonitors } from './DeskMonitors';
import './DeskTools.css';

const QUALITY_NAMES: Record<DeskQuality, string> = {
  auto: 'Качество: авто',
  sharp: 'Чётко',
  fast: 'Быстро',
};

interface DeskToolsProps {
  isChatOpen: boolean;
  /** Lines that have come since the chat was seen. */
  unread: number;
  onChat: () => void;
}

/** What whoever sees another computer needs beside the picture. */
export function DeskTools({ isChatOpen, unread, onChat }: DeskToolsProps) {
  const isShown = useDeskState((desk) => desk.watching !== '');
  const hasChoice = useDeskState((desk) => desk.monitors.length > 1);
  return (
    <div className="desk-tools">
      {isShown && hasChoice && (
        <fieldset aria-label="Монитор">
          <DeskMonitors onChoose={requestMonitor} />
        </fieldset>
      )}
      {isShown && <Quality />}
      <DeskFileButton />
      <DeskMicrophone />
      <Button
        icon="chat"
        className="desk-tool desk-tools-chat"
        title="Чат сеанса"
        aria-expanded={isChatOpen}
        onClick={onChat}
      >
        <span>Чат</span>
        {unread > 0 && <i>{unread}</i>}
      </Button>
    </div>
  );
}

function Quality() {
  const quality = useDeskState((desk) => desk.quality);
  return (
    <select
      title="Качество картинки"
      value={quality}
      onChange={({ target }) => {
        const chosen = DESK_QUALITIES.find((one) => one === target.value);
        if (chosen) setDeskQuality(chosen);
      }}
    >
      {DESK_QUALITIES.map((one) => (
        <option key={one} value={one}>
          {QUALITY_NAMES[one]}
        </option>
      ))}
    </select>
  );
}
