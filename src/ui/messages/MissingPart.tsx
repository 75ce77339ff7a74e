import { useEffect, useState } from 'react';
import { useSession } from '../../chats/store';
import { errorText } from '../../platform/failure';
import { missingPart, type ServerPart } from '../../session/server-parts';

const IN_ROOMS: readonly ServerPart[] = ['roomArchive'];
const WITH_PEOPLE: readonly ServerPart[] = ['archive', 'carbons'];

/** Says why the chat may have holes: the server lacks what would fill them. */
export function MissingPart({ isRoom }: { isRoom: boolean }) {
  const isOnline = useSession(({ conn }) => conn === 'online');
  const [texts, setTexts] = useState<readonly string[]>([]);
  useEffect(() => {
    let isCurrent = isOnline;
    void Promise.all((isRoom ? IN_ROOMS : WITH_PEOPLE).map(missingPart)).then((parts) => {
      if (isCurrent) setTexts(parts.filter((part) => part !== null).map(errorText));
    });
    return () => {
      isCurrent = false;
    };
  }, [isOnline, isRoom]);
  return texts.map((text) => (
    <p key={text} className="message-list-missing">
      {text}
    </p>
  ));
}
