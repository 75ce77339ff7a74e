import { useEffect, useState } from 'react';
import { findContact } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { CloseButton } from '../../kit/IconButton';
import { useEscape } from '../../kit/overlay';
import { showToast } from '../../kit/toast';
import { fetchMucRoster } from '../../messaging/rooms/members';
import { revokeRoomAccess } from '../directory/access';
import { cabinDirectory } from '../directory/directory';
import { attempt } from './attempt';
import { CabinAccessList } from './CabinAccessList';
import { type Person, useOwnPeople } from './own-people';

interface CabinAccessProps {
  room: BareJid;
  onClose: () => void;
}

interface Change {
  person: BareJid;
  isGranted: boolean;
}

/** Lets the creator of a cabin ask people in, and take their access away. */
export function CabinAccess({ room, onClose }: CabinAccessProps) {
  const people = useOwnPeople();
  const members = useSession(({ contacts }) => findContact(contacts, room)?.mucMembers);
  /** Shown at once, though the server hasn't agreed yet. */
  const [change, setChange] = useState<Change | null>(null);
  useEscape(onClose);
  useEffect(() => void fetchMucRoster(room).catch(() => undefined), [room]);

  const granted = (members ?? []).map(({ jid }) => jid).filter((jid) => jid !== change?.person);
  if (change?.isGranted) granted.push(change.person);

  async function toggle(person: Person, isGranted: boolean) {
    setChange({ person: person.jid, isGranted });
    await attempt(async () => {
      if (isGranted) await cabinDirectory.invite(room, person.jid);
      else await revokeRoomAccess(room, person.jid);
      showToast(`${isGranted ? 'Доступ открыт' : 'Доступ снят'}: ${person.name}`);
      await fetchMucRoster(room);
    });
    setChange(null);
  }

  return (
    <section className="cabin-panel" aria-label="Пригласить">
      <header>
        <b>Кто видит каюту</b>
        <CloseButton title="Закрыть список" onClick={onClose} />
      </header>
      <CabinAccessList
        people={people}
        granted={granted}
        busy={change?.person}
        emptyText="В списке контактов никого с подпиской. Каюту видите только вы."
        onToggle={toggle}
      />
    </section>
  );
}
