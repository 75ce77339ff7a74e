import { phonePlugin } from '../bridge/mobile';

/** What else covers or shortens the page is lower than a keyboard. */
const KEYBOARD_MIN_PX = 80;
/** The keyboard rises meanwhile, and the page isn't laid out again for each step. */
const RISE_MS = 90;
const SCROLL_BACK_MS = 250;

let isStarted = false;
/** The window as high as it was without a keyboard, as long as it is this wide. */
const free = { width: 0, height: 0 };
let writtenHeight = 0;
let rise: ReturnType<typeof setTimeout> | undefined;

/**
 * The body has the class "kb-open" while the keyboard on the screen is open, and `--app-h` is the
 * height that is left for the page.
 */
export function initKeyboardHandling(): void {
  if (isStarted) return;
  isStarted = true;
  const { visualViewport } = window;
  if (visualViewport) {
    const follow = () => followViewport(visualViewport);
    visualViewport.addEventListener('resize', follow);
    visualViewport.addEventListener('scroll', follow);
    document.addEventListener('focusin', () => setTimeout(scrollBack, SCROLL_BACK_MS));
    follow();
  }
  followPhone().catch((error) => console.error('[keyboard] init failed', error));
}

function followViewport(viewport: VisualViewport): void {
  // Who looks closer sees less of the page, but the page has the same room.
  const height = viewport.height * viewport.scale;
  const covered = Math.max(0, window.innerHeight - height - viewport.offsetTop);
  const isOpen = covered > KEYBOARD_MIN_PX || isShortened();
  markKeyboard(isOpen);
  clearTimeout(rise);
  if (isOpen) rise = setTimeout(writeHeight, RISE_MS, height);
  else writeHeight(height);
}

/** Some browsers lay the keyboard over the page, others make the whole window lower for it. */
function isShortened(): boolean {
  const { innerWidth: width, innerHeight: height } = window;
  if (width !== free.width || height > free.height) Object.assign(free, { width, height });
  const isWriting = document.activeElement?.matches('input, textarea') === true;
  return (
    isWriting &&
    free.height - height > KEYBOARD_MIN_PX &&
    window.matchMedia('(pointer: coarse)').matches
  );
}

function writeHeight(height: number): void {
  const rounded = Math.round(height);
  if (rounded <= 0 || rounded === writtenHeight) return;
  writtenHeight = rounded;
  document.documentElement.style.setProperty('--app-h', `${rounded}px`);
  // The page is laid out for the new height by now, and a dialog may have to scroll.
  if (isKeyboardOpen()) document.activeElement?.scrollIntoView({ block: 'nearest' });
}

/** Some browsers push the whole page up for a field, although it has made room. */
function scrollBack(): void {
  if (window.scrollX !== 0 || window.scrollY !== 0) window.scrollTo(0, 0);
}

async function followPhone(): Promise<void> {
  const keyboard = phonePlugin('Keyboard');
  if (!keyboard) return;
  const open = () => markKeyboard(true);
  const close = () => markKeyboard(false);
  await Promise.all([
    keyboard.addListener('keyboardWillShow', open),
    keyboard.addListener('keyboardDidShow', open),
    keyboard.addListener('keyboardWillHide', close),
    keyboard.addListener('keyboardDidHide', close),
  ]);
}

function markKeyboard(isOpen: boolean): void {
  document.body.classList.toggle('kb-open', isOpen);
}

function isKeyboardOpen(): boolean {
  return document.body.classList.contains('kb-open');
}
