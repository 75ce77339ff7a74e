import { chatName } from '../../chats/chat-name';
import type { BareJid } from '../../common/jid';
import { showError } from '../../kit/toast';
import { sendChatMessage } from '../../messaging/sending/send';
import { ChatPicker } from './ChatPicker';

interface ShareContactDialogProps {
  /** Who is shared. */
  jid: BareJid;
  onClose: () => void;
}

export function ShareContactDialog({ jid, onClose }: ShareContactDialogProps) {
  function share(target: BareJid) {
    onClose();
    // The first line is read by people, the second by the message list, which makes a card of both.
    const card = `📇 Контакт: ${chatName(jid)}\nxmpp:${jid}`;
    sendChatMessage(target, card).catch(showError);
  }
  return (
    <ChatPicker title="Поделиться контактом" excludeJid={jid} onPick={share} onClose={onClose} />
  );
}
