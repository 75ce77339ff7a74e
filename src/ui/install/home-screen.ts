import { isStandalone } from '../../platform/detect';
import { storedText } from '../../platform/stored-text';

const HOME_KEY = 'oc_ios_home_done';

/** Whether an iPhone has the page on its home screen, as its user says or as this start shows. */
export function iosHomeDone(): boolean {
  if (isStandalone()) markIosHomeDone();
  return storedText.read(HOME_KEY) === '1';
}

export function markIosHomeDone(): void {
  storedText.write(HOME_KEY, '1');
}
