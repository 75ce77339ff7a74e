import { type CSSProperties, useEffect, useState } from 'react';
import { getBridge } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import { jidDomain } from '../../common/jid';
import { IconButton } from '../../kit/IconButton';
import { detectPlatform } from '../../platform/detect';
import { useSettings } from '../../platform/settings';
import { AssistantLauncher } from '../../services/assistant/AssistantLauncher';
import { useGuestMode } from '../../services/guest-mode';
import { isListAway, useNavigation } from '../parts/navigation';
import { hasScreen } from './screens';
import './WindowChrome.css';

const LETTER_DELAY_MS = 70;
const NO_DOMAIN = 'orvanta';

/**
 * The letters' movement has many beats in one cycle. React listens for the end of every cycle, and
 * the browser wakes the page for each; with one beat a cycle the letters would never let it sleep.
 */
const BEATS = 50;
const MOVEMENT = {
  '--title-beats': BEATS,
  '--title-bob': `linear(${'0, 0.15, 0.5, 0.85, 1, 0.85, 0.5, 0.15, '.repeat(BEATS)}0)`,
  '--title-wave': `linear(${'0, 0.2, 0.8, 1, 0.8, 0.2, 0, 0, 0, 0, '.repeat(BEATS)}0)`,
  '--title-blink': `linear(${'0, 0, 1, 1, '.repeat(BEATS)}0)`,
} as CSSProperties;

/** The title bar of the frameless desktop window; every other build has one of its own. */
export function WindowChrome() {
  return detectPlatform() === 'desktop' ? <TitleBar /> : null;
}

function TitleBar() {
  const isSignedIn = useSession((session) => Boolean(session.jid));
  const isGuest = useGuestMode();
  const isMaximized = useMaximized();
  const closesToTray = useSettings((settings) => settings.closeToTray);
  const { windowMinimize, windowToggleMaximize, windowClose } = getBridge();
  return (
    <div className="window-chrome" role="toolbar" aria-label="Окно">
      <WindowTitle />
      <div className="window-chrome-drag" />
      {(isSignedIn || isGuest) && <AssistantLauncher variant="chrome" />}
      {isSignedIn && <PaneToggles />}
      <ChromeButton title="В трей" glyph="M1 6H11" onClick={() => void windowMinimize?.()} />
      <ChromeButton
        title={isMaximized ? 'Окно' : 'На весь экран'}
        glyph={isMaximized ? 'M1 3.5H8.5V11H1ZM3.5 3.5V1H11V8.5H8.5' : 'M1.5 1.5H10.5V10.5H1.5Z'}
        onClick={() => void windowToggleMaximize?.()}
      />
      <ChromeButton
        title={closesToTray ? 'В трей' : 'Закрыть'}
        glyph="M1.5 1.5L10.5 10.5M10.5 1.5L1.5 10.5"
        isClose
        onClick={() => void windowClose?.()}
      />
    </div>
  );
}

/** The letters of the household's domain. They move with what goes on; the style sheet knows how. */
function WindowTitle() {
  const domain = useSession((session) => (session.jid ? jidDomain(session.jid) : NO_DOMAIN));
  const letters = [...domain].map((letter, index) => (
    <span
      // biome-ignore lint/suspicious/noArrayIndexKey: a letter is its place
      key={index}
      data-letter={letter}
      style={{ animationDelay: `${index * LETTER_DELAY_MS}ms` }}
    >
      {letter}
    </span>
  ));
  const content = (
    <>
      {letters}
      <i className="window-title-caret" />
    </>
  );
  const title = `${domain} · Dezad`;
  return hasScreen('rooms') ? (
    <button
      type="button"
      className="window-title"
      style={MOVEMENT}
      title={title}
      // Else a screen reader spells the letters.
      aria-label={title}
      onClick={() => window.dispatchEvent(new Event('orvanta-open-rooms'))}
    >
      {content}
    </button>
  ) : (
    <div className="window-title" style={MOVEMENT}>
      {content}
    </div>
  );
}

function PaneToggles() {
  const isRailHidden = useNavigation((navigation) => navigation.isRailHidden);
  const hasChat = useSession((session) => session.activeJid !== null);
  const isListHidden = useNavigation((navigation) => isListAway(navigation, hasChat));
  const canHideList = useNavigation(
    ({ screen }) => screen === 'rooms' || (screen === 'chats' && hasChat),
  );
  const { toggleRail, toggleList } = useNavigation.getState();
  return (
    <>
      <ChromeButton
        title={isRailHidden ? 'Показать боковую панель' : 'Скрыть боковую панель'}
        glyph="M0.5 1.5H11.5V10.5H0.5ZM3.5 1.5V10.5"
        isPressed={isRailHidden}
        onClick={toggleRail}
      />
      <ChromeButton
        title={isListHidden ? 'Показать список чатов' : 'Скрыть список чатов'}
        glyph="M0.5 1.5H11.5V10.5H0.5ZM6 1.5V10.5"
        isPressed={isListHidden}
        isDisabled={!canHideList}
        onClick={toggleList}
      />
    </>
  );
}

interface ChromeButtonProps {
  title: string;
  /** A path in a box of 12 units. */
  glyph: string;
  isPressed?: boolean;
  isClose?: boolean;
  isDisabled?: boolean;
  onClick: () => void;
}

function ChromeButton(props: ChromeButtonProps) {
  const { title, glyph, isPressed, isClose, isDisabled, onClick } = props;
  return (
    <IconButton
      className={isClose ? 'close' : undefined}
      title={title}
      aria-pressed={isPressed}
      disabled={isDisabled}
      // Whoever puts the window away goes on writing when it is back.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onClick}
    >
      <svg width="12" height="12" viewBox="0 0 12 12" aria-hidden="true">
        <path d={glyph} />
      </svg>
    </IconButton>
  );
}

function useMaximized(): boolean {
  const [isMaximized, setMaximized] = useState(false);
  useEffect(() => {
    const { windowIsMaximized, onWindowMaximized } = getBridge();
    const stop = onWindowMaximized?.(setMaximized);
    windowIsMaximized?.().then(
      (answer) => {
        if (typeof answer === 'boolean') setMaximized(answer);
      },
      () => undefined,
    );
    return stop;
  }, []);
  return isMaximized;
}
