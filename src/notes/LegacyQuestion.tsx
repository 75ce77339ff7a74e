import { useState } from 'react';
import { currentAccount } from '../chats/account';
import { Button } from '../kit/Button';
import { HelpPopover } from '../kit/HelpPopover';
import { accountNotes } from './notes-store';
import { declineLegacy, hasDeclinedLegacy, legacyNotes, takeLegacy } from './older-notes';

/** Notes of an earlier version may be anybody's who uses this device. */
export function LegacyQuestion() {
  const { jid } = currentAccount();
  const [count, setCount] = useState(() => legacyNotes().length);
  const [isDeclined, setDeclined] = useState(() => hasDeclinedLegacy(jid));
  if (count === 0 || !jid) return null;

  async function adopt(): Promise<void> {
    const { vault, forget } = takeLegacy();
    if (await accountNotes().merge(vault)) return;
    forget();
    setCount(0);
  }
  function decline(isNo: boolean): void {
    declineLegacy(jid, isNo);
    setDeclined(isNo);
  }

  if (isDeclined) {
    return (
      <p className="notes-legacy">
        Старые заметки устройства · {count}
        <Button onClick={() => decline(false)}>Спросить снова</Button>
      </p>
    );
  }
  return (
    <section className="notes-legacy" aria-label="Старые заметки">
      Эти заметки ваши?
      <HelpPopover title="Откуда заметки">
        <p>На устройстве нашлись заметки прежней версии ({count}), без привязки к аккаунту.</p>
        <p>
          «Да» – они станут вашими, другие аккаунты их не увидят. «Нет» – останутся тому, чьи они;
          передумать можно в корзине.
        </p>
      </HelpPopover>
      <Button kind="primary" onClick={() => void adopt()}>
        Да
      </Button>
      <Button onClick={() => decline(true)}>Нет</Button>
    </section>
  );
}
