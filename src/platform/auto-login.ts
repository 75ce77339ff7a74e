const SKIP_KEY = 'ruredazidar-skip-autologin';

/** Lives as long as the page; the stored flag also outlives a reload, but not the window. */
let alreadyTried = false;

interface AutoLoginCase {
  password: string;
  skip: boolean;
  alreadyTried: boolean;
  /** An account that doesn't say counts as on. */
  enabled?: boolean;
}

export function shouldAutoLogin({ password, skip, alreadyTried, enabled }: AutoLoginCase): boolean {
  return password !== '' && !skip && !alreadyTried && enabled !== false;
}

/** Who has logged out stays out until the next start, and logs in by hand until then. */
export function setSkipAutoLogin(on: boolean): void {
  if (on) alreadyTried = true;
  writeSkip(on);
}

export function shouldSkipAutoLogin(): boolean {
  try {
    return sessionStorage.getItem(SKIP_KEY) === '1';
  } catch {
    return false;
  }
}

/** The user logs in by hand, so nothing logs in by itself any more in this page. */
export function clearSkipAutoLogin(): void {
  alreadyTried = true;
  writeSkip(false);
}

/** true once per page, for the one login that may start by itself. */
export function tryConsumeAutoLogin(): boolean {
  if (alreadyTried || shouldSkipAutoLogin()) return false;
  alreadyTried = true;
  return true;
}

function writeSkip(on: boolean): void {
  try {
    if (on) sessionStorage.setItem(SKIP_KEY, '1');
    else sessionStorage.removeItem(SKIP_KEY);
  } catch {
    // The mark in memory still holds for this page.
  }
}
