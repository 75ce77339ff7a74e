import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { askFirst } from '../../kit/question';
import { showToast } from '../../kit/toast';
import { shownScreen } from '../../platform/shown-screen';
import { announceLinkCard } from '../link';
import { getLinkPin, hasLinkPin, revealLinkPin, setLinkPin } from '../own-pin';
import { generateLinkPin } from '../pin';
import { type LinkSession, linkRole, useLinkSession } from '../state';

const QUESTION = 'Сменить PIN?\nПо старому сюда больше никто не войдёт.';

/**
 * The PIN of this computer. Whoever has read it can come back unasked, so it shows after a press, and
 * never while somebody else may see this screen.
 */
export function OwnPin() {
  const [pin, setPin] = useState(getLinkPin);
  const [isWanted, setWanted] = useState(false);
  const isVisited = useLinkSession(isHostNow);
  const isShown = isWanted && pin !== '' && !isVisited;

  useEffect(() => void revealLinkPin().then(setPin), []);
  useEffect(() => shownScreen.onBegin(() => setWanted(false)), []);
  // Also once the visitor has left: nobody has pressed since.
  useEffect(() => {
    if (isVisited) setWanted(false);
  }, [isVisited]);

  function show(): void {
    if (shownScreen.isSeen()) showToast('Ваш экран сейчас видят другие. PIN на нём не показываем.');
    else setWanted(true);
  }

  async function renew(): Promise<void> {
    // Somebody may have taken the old one down.
    if (hasLinkPin() && !(await askFirst(QUESTION, 'Сменить'))) return;
    // A visitor could have agreed.
    if (isHostNow(useLinkSession.getState())) return;
    const next = generateLinkPin();
    await setLinkPin(next);
    setPin(next);
    show();
    void announceLinkCard();
  }

  return (
    <div className="link-pin">
      <p>PIN этого компьютера</p>
      {isShown ? <b translate="no">{pin.replace(/\d{4}(?=\d{4}$)/, '$& ')}</b> : <i>скрыт</i>}
      <div className="link-note">
        {isVisited && 'Пока к вам подключены, PIN не показывается.'}
        {!isVisited && pinNote(pin, isShown)}{' '}
        <HelpPopover title="Почему PIN скрыт">
          <p>PIN виден только сразу после создания. Забыли – «Новый PIN».</p>
          <p>На диске лежит только его хэш, цифры не хранятся.</p>
        </HelpPopover>
      </div>
      <div className="link-actions">
        {pin && (
          <Button disabled={isVisited} onClick={isShown ? () => setWanted(false) : show}>
            {isShown ? 'Скрыть PIN' : 'Показать PIN'}
          </Button>
        )}
        <Button disabled={isVisited} onClick={() => void renew()}>
          Новый PIN
        </Button>
      </div>
    </div>
  );
}

function isHostNow(session: LinkSession): boolean {
  return session.phase !== 'idle' && linkRole(session) === 'host';
}

function pinNote(pin: string, isShown: boolean): string {
  if (!pin) return 'Забыли – «Новый PIN».';
  return isShown ? 'Виден до перезапуска.' : 'Его можно показать до перезапуска.';
}
