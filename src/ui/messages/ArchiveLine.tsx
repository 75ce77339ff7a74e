import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { loadOlderMam } from '../../messaging/archive/chat-pages';

interface ArchiveLineProps {
  jid: BareJid;
  /** The archive holds nothing older. */
  isComplete: boolean;
}

/** Stands where the loaded history begins. */
export function ArchiveLine({ jid, isComplete }: ArchiveLineProps) {
  const isLoading = useSession((session) => session.mamLoading[jid]);
  if (isLoading) return <p className="message-list-archive">Загрузка истории…</p>;
  if (isComplete) return <p className="message-list-archive">Начало переписки</p>;
  return (
    <button type="button" className="message-list-archive" onClick={() => void loadOlderMam(jid)}>
      ↑ Загрузить раньше
    </button>
  );
}
