import { Button } from '../../kit/Button';
import { setDeskMic } from '../link';
import { tellAtDesk, useDeskState } from '../state';

/** Nothing where the two can't talk. */
export function DeskMicrophone() {
  const voiceReady = useDeskState((desk) => desk.voiceReady);
  const micOn = useDeskState((desk) => desk.micOn);
  async function change(): Promise<void> {
    const refusal = await setDeskMic(!micOn);
    if (refusal) tellAtDesk(refusal);
  }
  return (
    voiceReady && (
      <Button
        kind={micOn ? 'primary' : 'plain'}
        icon={micOn ? 'mic' : 'mic-off'}
        className="desk-tool"
        title={micOn ? 'Выключить микрофон в сеансе' : 'Говорить в сеансе'}
        aria-pressed={micOn}
        onClick={() => void change()}
      >
        <span>{micOn ? 'Микрофон вкл.' : 'Микрофон'}</span>
      </Button>
    )
  );
}
