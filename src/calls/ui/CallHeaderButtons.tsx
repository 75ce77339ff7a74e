import type { BareJid } from '../../common/jid';
import { IconButton } from '../../kit/IconButton';
import { showError } from '../../kit/toast';
import { callController } from '../controller';
import { useCallView } from './call-view';

/** Calls whoever the chat is with, or leads back to the call with him. */
export function CallHeaderButtons({ peerJid }: { peerJid: BareJid }) {
  const isCalling = useCallView(
    ({ session }) =>
      session?.peerJid === peerJid && session.state !== 'ended' && session.state !== 'failed',
  );
  const minimized = useCallView((view) => view.minimized);

  if (!isCalling) {
    return (
      <IconButton
        icon="phone"
        title="Позвонить"
        onClick={() => void callController.startOutgoing(peerJid, ['audio']).catch(showError)}
      />
    );
  }
  return (
    <>
      {minimized && (
        <IconButton
          icon="phone"
          title="Вернуться к звонку"
          onClick={() => callController.setMinimized(false)}
        />
      )}
      <IconButton
        kind="danger"
        icon="phone-down"
        title="Положить трубку"
        onClick={() => void callController.hangup()}
      />
    </>
  );
}
