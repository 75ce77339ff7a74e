import { type ReactNode, useState } from 'react';
import { currentAccount } from '../../chats/account';
import { chatName } from '../../chats/chat-name';
import { isRoom } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { mayChangeMembers } from '../../messaging/rooms/members';
import {
  firstOwnDevicesSeen,
  removedOwnDevicesSeen,
  useFirstOwnDevices,
  usePeopleWithoutDevices,
  usePersonToCheck,
  useRemovedOwnDevices,
} from '../../omemo/devices-to-check';
import { IF_STOLEN } from '../../omemo/trust';
import { openSettings } from '../../platform/settings';
import { openOverlay } from '../parts/overlays';
import { useReaders } from './room-people';
import './chat-notice.css';

/** Says which devices keep this chat waiting, or take no part in it. */
export function DeviceNotice({ contact }: { contact: Contact }) {
  const own = useSession(() => currentAccount().jid);
  const unreachable = usePeopleWithoutDevices(useReaders(contact)).map(chatName);
  if (isRoom(contact) && unreachable.length > 0) {
    return (
      <div className="chat-notice room" role="status">
        <p>
          Сообщения ждут, пока все участники хоть раз войдут в приложение. Ещё не входили:{' '}
          {unreachable.join(', ')}.
          {mayChangeMembers(contact, own) && ' Кого ждать не нужно, уберите из участников.'}
        </p>
      </div>
    );
  }
  return <DeviceToCheck contact={contact} />;
}

/** Leads to the device that takes no part in this chat until the user has looked at it. */
export function DeviceToCheck({ contact }: { contact: Contact }) {
  const own = useSession(() => currentAccount().jid);
  const person = usePersonToCheck(useReaders(contact));
  const self = usePersonToCheck([own]);
  if (person) {
    const { jid, why } = person;
    const name = chatName(jid);
    return (
      <div className="chat-notice device" role="status">
        <p>
          {why === 'new'
            ? `У контакта «${name}» новое устройство. Пока вы не сверите его отпечаток, оно не участвует в переписке.`
            : `Ни одно устройство контакта «${name}» не допущено к переписке, поэтому сообщения ему не уходят.`}
        </p>
        <Button kind="primary" onClick={() => openOverlay('contactDevices', { jid })}>
          {why === 'new' ? 'Сверить' : 'Устройства'}
        </Button>
      </div>
    );
  }
  return self?.why === 'new' ? (
    <div className="chat-notice device" role="status">
      <p>
        В ваш аккаунт вошли с нового устройства. Если это вы, сверьте его отпечаток – тогда
        переписка откроется и там.
      </p>
      <Button kind="primary" onClick={() => openSettings('encryption')}>
        Сверить
      </Button>
    </div>
  ) : (
    <OwnDevices account={own} />
  );
}

/** Tells once of each device that is still in the account though the user has sent it away. */
function OwnDevices({ account }: { account: BareJid }) {
  const removed = useRemovedOwnDevices(account);
  const [seen, setSeen] = useState(removedOwnDevicesSeen().read);
  function close(): void {
    removedOwnDevicesSeen().write([...seen, ...removed]);
    setSeen(removedOwnDevicesSeen().read);
  }
  if (removed.every((id) => seen.includes(id))) return <FirstOwnDevices account={account} />;
  return (
    <OwnDevicesNotice answer="Понятно" onAnswer={close}>
      Устройство, которое вы убрали, всё ещё в вашем аккаунте. Если оно снова у вас, верните его в
      списке и попросите о том же собеседников. {IF_STOLEN}
    </OwnDevicesNotice>
  );
}

/** On a new device, once: whoever has the password may have been here before. */
function FirstOwnDevices({ account }: { account: BareJid }) {
  const count = useFirstOwnDevices(account);
  const [isSeen, setSeen] = useState(firstOwnDevicesSeen().read);
  function close(): void {
    firstOwnDevicesSeen().write(true);
    setSeen(true);
  }
  if (isSeen || count === 0) return null;
  return (
    <OwnDevicesNotice answer="Все мои" onAnswer={close}>
      Вашу переписку читают и другие устройства вашего аккаунта: {count}. Прежние ваши тоже
      считаются. Посмотрите, нет ли среди них чужого.
    </OwnDevicesNotice>
  );
}

interface OwnDevicesNoticeProps {
  children: ReactNode;
  answer: string;
  /** The user has read it, and perhaps looks at the devices now. */
  onAnswer(): void;
}

function OwnDevicesNotice({ children, answer, onAnswer }: OwnDevicesNoticeProps) {
  function look(): void {
    onAnswer();
    openSettings('encryption');
  }
  return (
    <div className="chat-notice device" role="status">
      <p>{children}</p>
      <div className="chat-notice-choice">
        <Button onClick={look}>Посмотреть</Button>
        <Button kind="primary" onClick={onAnswer}>
          {answer}
        </Button>
      </div>
    </div>
  );
}
