import { useEffect, useRef } from 'react';
import { PlanetAvatar } from '../../visuals/avatar';
import { musicRoomManager } from '../session/manager';
import type { CabinMember } from '../session/members';
import './CabinPersonVolume.css';

const MAX_PERCENT = 300;

/** How loud somebody is for the user alone; above 100 % their voice is amplified. */
export function CabinPersonVolume({ member }: { member: CabinMember }) {
  const { nick, name, person, isMuted, volume } = member;
  const percent = Math.round(volume * 100);
  const setPercent = (next: number) => musicRoomManager.setUserVolume(nick, next / 100);
  const boxRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const controller = new AbortController();
    const take = (event: KeyboardEvent) => moveFocus(event, boxRef.current);
    window.addEventListener('keydown', take, { capture: true, signal: controller.signal });
    return () => controller.abort();
  }, []);
  return (
    <div ref={boxRef} className={isMuted ? 'cabin-volume muted' : 'cabin-volume'}>
      <PlanetAvatar name={name} jid={person ?? undefined} size={32} />
      <b title={name}>{name}</b>
      <input
        type="range"
        min={0}
        max={MAX_PERCENT}
        step={5}
        value={percent}
        aria-label={`Громкость у меня: ${name}`}
        aria-valuetext={`${percent} %`}
        title="Громкость только у вас. Выше 100 % – усиление с ограничителем; на динамике без наушников другие могут слышать эхо"
        onChange={({ target }) => setPercent(target.valueAsNumber)}
      />
      <button
        type="button"
        className={percent > 100 ? 'boost' : undefined}
        title="Вернуть 100 %"
        aria-label={`Громкость ${percent} %. Вернуть 100 %`}
        onClick={() => setPercent(100)}
      >
        {percent}%
      </button>
    </div>
  );
}

/** Tab goes round between the slider, its button and the first item; the arrows walk the rest. */
function moveFocus(event: KeyboardEvent, box: HTMLElement | null): void {
  const menu = box?.closest('[role=menu]');
  const focused = document.activeElement;
  if (event.key !== 'Tab' || !menu?.contains(focused)) return;
  event.preventDefault();
  event.stopPropagation();
  const stops = [...menu.querySelectorAll<HTMLElement>('input, .cabin-volume button')];
  stops.push(...[...menu.querySelectorAll<HTMLElement>('[role=menuitem]:enabled')].slice(0, 1));
  const current = stops.indexOf(focused as HTMLElement);
  stops[volumeMenuTabStop(current, event.shiftKey)]?.focus({ preventScroll: true });
}

/** The next of the three stops. Whatever else has the focus counts as the third. */
function volumeMenuTabStop(current: number, isBackwards: boolean): number {
  return ((current < 0 ? 2 : current) + (isBackwards ? 2 : 1)) % 3;
}
