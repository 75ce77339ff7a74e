/*
 * Carries a link from the share intake to the open cabin. The hook starts with the link that
 * already waits and follows later ones; once there are both a link and a room, an effect proposes
 * it. A proposal that fails leaves the link in place, so its card stays, and the next change of
 * room or link tries again.
 */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import type { BareJid } from '../../../common/jid';
import { Button } from '../../../kit/Button';
import { showToast } from '../../../kit/toast';
import {
  onSharedLink,
  peekSharedLink,
  type SharedLink,
  takeSharedLink,
} from '../../../platform/share-intake';
import { Icon } from '../../../visuals/icons';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import { wishTitle } from './add-songs';
import './SharedSong.css';

/** A song that another app has handed over is proposed to the open cabin; until there is one, a card waits. */
export function useSharedSong(room: BareJid | null): ReactNode {
  const [link, setLink] = useState(peekSharedLink);
  useEffect(() => onSharedLink(setLink), []);

  function forget() {
    // A newer one may have come meanwhile.
    if (peekSharedLink() === link) takeSharedLink();
    // The updater sees the latest state. If link B arrived while A was being proposed, B differs
    // from A and stays.
    setLink((now) => (now === link ? null : now));
  }
  // As an effect event it reads current values without being a dependency, so a mere redraw does
  // not propose the song again.
  const propose = useEffectEvent(async ({ url, title }: SharedLink) => {
    await musicRoomManager.music?.propose(url, title || wishTitle(url));
    // Only after the await: forgetting earlier would lose the song when the proposal is rejected.
    forget();
    showToast('Песня предложена в каюту');
  });
  useEffect(() => {
    if (link && room) void attempt(() => propose(link));
  }, [link, room]);

  return link && <SharedSongCard title={link.title} onForget={forget} />;
}

function SharedSongCard({ title, onForget }: { title: string; onForget: () => void }) {
  return (
    <section className="shared-song" aria-label="Песня для каюты">
      <Icon name="link" />
      <span>
        <b>{title || 'Ссылка'}</b>
        <small>Откройте каюту – песня будет предложена там</small>
      </span>
      <Button onClick={onForget}>Убрать</Button>
    </section>
  );
}
