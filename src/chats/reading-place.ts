import { create } from 'zustand';
import { findContact } from './contact-list';
import { useSession } from './store';

interface ReadingPlace {
  /** The newest message is in view; whoever reads older ones doesn't see what arrives. */
  seesNewest: boolean;
  /** Id of the last message that is in view. */
  lastSeen?: string;
}

/** What the reader of the open chat has before them, as its list reports it. */
export const useReadingPlace = create<ReadingPlace>()(() => ({ seesNewest: true }));

// A chat with something new opens at the first of it.
useSession.subscribe(({ activeJid, contacts }, before) => {
  if (activeJid === before.activeJid) return;
  const isNew = activeJid !== null && Boolean(findContact(contacts, activeJid)?.unread);
  useReadingPlace.setState({ seesNewest: !isNew, lastSeen: undefined });
});
