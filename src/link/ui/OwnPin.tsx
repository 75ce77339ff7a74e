import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { showToast } from '../../kit/toast';
import { shownScreen } from '../../platform/shown-screen';
import { announceLinkCard } from '../link';
import { getLinkPin, revealLinkPin, setLinkPin } from '../own-pin';
import { generateLinkPin } from '../pin';
import { linkRole, useLinkSession } from '../state';

/**
 * The PIN of this computer. Whoever has read it can come back unasked, so it shows after a press, and
 * never while somebody else may see this screen.
 */
export function OwnPin() {
  const [pin, setPin] = useState(getLinkPin);
  const [isWanted, setWanted] = useState(false);
  const isVisited = useLinkSession(
    (session) => session.phase !== 'idle' && linkRole(session) === 'host',
  );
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

function pinNote(pin: string, isShown: boolean): string {
  if (!pin) return 'Забыли – «Новый PIN».';
  return isShown ? 'Виден до перезапуска.' : 'Его можно показать до перезапуска.';
}
