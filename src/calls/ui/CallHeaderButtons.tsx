import { useState } from 'react';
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
  const [isStarting, setStarting] = useState(false);

  async function call(): Promise<void> {
    setStarting(true);
    await callController.startOutgoing(peerJid, ['audio']).catch(showError);
    setStarting(false);
  }

  if (!isCalling) {
    return (
      <IconButton
        icon="phone"
        title="Позвонить"
        disabled={isStarting}
        onClick={() => void call()}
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
