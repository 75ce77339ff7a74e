/** The user has switched the animations off in the settings. */
export function motionOff(): boolean {
  return document.documentElement.dataset.motion === 'off';
}

/** The user has asked for fewer particles and frames. */
export function motionLight(): boolean {
  return document.documentElement.dataset.motion === 'light';
}

export function systemReducesMotion(): boolean {
  return matchMedia('(prefers-reduced-motion: reduce)').matches;
}

/** Nothing may move, whoever asked for it. */
export function motionReduced(): boolean {
  return motionOff() || systemReducesMotion();
}

/** Phones get fewer points and a coarser backing store. */
export function isPhoneAgent(): boolean {
  return /android|iphone|ipad/i.test(navigator.userAgent);
}
