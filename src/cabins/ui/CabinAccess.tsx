import { useEffect, useState } from 'react';
import { findContact } from '../../chats/contact-list';
import { withEntry, withoutEntry } from '../../chats/live-rooms';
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

/** Lets the creator of a cabin ask people in, and take their access away. */
export function CabinAccess({ room, onClose }: CabinAccessProps) {
  const members = useSession(({ contacts }) => findContact(contacts, room)?.mucMembers);
  const people = useOwnPeople(members);
  /** Who gets or loses access right now. Shown at once, though the server hasn't agreed yet. */
  const [changes, setChanges] = useState<ReadonlyMap<BareJid, boolean>>(new Map());
  useEscape(onClose);
  useEffect(() => void refresh(room), [room]);

  const granted = people
    .map(({ jid }) => jid)
    .filter((jid) => changes.get(jid) ?? members?.some((member) => member.jid === jid));

  async function toggle({ jid, name }: Person, isGranted: boolean) {
    setChanges((now) => withEntry(now, jid, isGranted));
    await attempt(async () => {
      if (isGranted) await cabinDirectory.invite(room, jid);
      else await revokeRoomAccess(room, jid);
      showToast(`${isGranted ? 'Доступ открыт' : 'Доступ снят'}: ${name}`);
    });
    await refresh(room);
    setChanges((now) => withoutEntry(now, jid));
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
        busy={changes}
        emptyText="В списке контактов никого с подпиской. Каюту видите только вы."
        onToggle={toggle}
      />
    </section>
  );
}

/** What fails leaves the members who are known. */
function refresh(room: BareJid): Promise<void> {
  return fetchMucRoster(room).catch(() => undefined);
}
