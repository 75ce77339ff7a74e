import { type ComponentType, useEffect, useEffectEvent, useState } from 'react';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { registerBackHandler } from '../../kit/back-stack';
import { appLog } from '../../platform/log';
import { cabinDirectory } from '../directory/directory';
import { useSharedSong } from '../music/ui/SharedSong';
import { useOpenCabin } from '../session/state';
import { NEW_CABIN } from './CabinForm';
import { CabinList } from './CabinList';
import { CabinView } from './CabinView';
import { type CabinPanel, onOpenCabinView } from './open-cabin-view';

interface CabinsScreenProps {
  /** What there is to say above the open cabin. */
  Notice?: ComponentType<{ room: BareJid }>;
  onBack: () => void;
}

/** The cabins of the user, or the one that they are in. */
export function CabinsScreen({ Notice, onBack }: CabinsScreenProps) {
  const room = useOpenCabin(({ cabin }) => cabin?.room ?? null);
  /** The cabin that is looked at from inside. */
  const [shown, setShown] = useState<BareJid | null>(room);
  const [panel, setPanel] = useState<CabinPanel | null>(null);
  const [draft, setDraft] = useState(NEW_CABIN);
  // Whoever was put out, or has left, is back at the list, also when they come in again.
  if (shown && shown !== room) toList();
  const sharedSong = useSharedSong(room);

  function toList() {
    setShown(null);
    setPanel(null);
  }
  const goBack = useEffectEvent(() => {
    if (shown) toList();
    else onBack();
    return true;
  });
  useEffect(() => registerBackHandler(() => goBack()), []);
  useEffect(
    () =>
      onOpenCabinView((wanted) => {
        setShown(useOpenCabin.getState().cabin?.room ?? null);
        if (wanted) setPanel(wanted);
      }),
    [],
  );
  useRefreshedCabins();

  return shown && shown === room ? (
    <CabinView room={shown} panel={panel} onPanel={setPanel} onBack={toList}>
      {Notice && <Notice room={shown} />}
    </CabinView>
  ) : (
    <CabinList draft={draft} onDraft={(change) => setDraft((now) => ({ ...now, ...change }))}>
      {sharedSong}
    </CabinList>
  );
}

function useRefreshedCabins(): void {
  const isOnline = useSession(({ conn }) => conn === 'online');
  useEffect(() => {
    if (!isOnline) return;
    cabinDirectory.refresh().catch((error) => {
      appLog.warn('room', 'cabins refresh failed', error);
    });
  }, [isOnline]);
}
