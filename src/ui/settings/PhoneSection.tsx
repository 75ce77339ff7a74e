/*
 * Puts together the phone's settings: calls, background work, pushes, version, sticker bot and
 * screen. The sections are independent and share no state here. The screen rows at the end are for
 * diagnosis only: they show the system insets, loaded once on mounting, and a text snapshot of the
 * window's sizes, taken at the first render and again on request.
 */
import { useEffect, useState } from 'react';
import type { ScreenInsets } from '../../bridge/phone-plugins';
import { Button } from '../../kit/Button';
import { SettingsRow } from '../../kit/SettingsRow';
import { StickerBotSettings } from '../../messaging/stickers/StickerBotSettings';
import { getScreenInsets } from '../../platform/insets';
import { PhoneBackgroundRows } from './PhoneBackgroundRows';
import { PhoneCallRows } from './PhoneCallRows';
import { PhonePushRows } from './PhonePushRows';
import { VersionAndDiagnostics } from './VersionAndDiagnostics';

/** What stands on a phone in place of the window's settings: whether anything reaches it. */
export function PhoneSection() {
  return (
    <>
      <h3 className="settings-heading">Звонки</h3>
      <PhoneCallRows />
      <h3 className="settings-heading">Работа в фоне</h3>
      <PhoneBackgroundRows />
      <PhonePushRows />
      <VersionAndDiagnostics />
      <StickerBotSettings />
      <h3 className="settings-heading">Экран</h3>
      <ScreenRows />
    </>
  );
}

function ScreenRows() {
  const [insets, setInsets] = useState<ScreenInsets | null>(null);
  // The function itself is passed, so React measures once at the first render and not at each
  // redraw. Turning the phone or opening the keyboard doesn't change the text until the button is
  // pressed.
  const [sizes, setSizes] = useState(describeWindow);
  useEffect(() => void getScreenInsets().then(setInsets), []);
  return (
    <>
      <SettingsRow
        title="Отступы под системные панели"
        description={insets ? describeInsets(insets) : 'Считаются системой при запуске'}
      >
        <span className="settings-hint">{insets ? 'ок' : '-'}</span>
      </SettingsRow>
      <SettingsRow title="Размеры окна" description={sizes}>
        <Button onClick={() => setSizes(describeWindow())}>Обновить</Button>
      </SettingsRow>
    </>
  );
}

function describeInsets({ top, bottom, left, right }: ScreenInsets): string {
  const sides = `сверху ${top}, снизу ${bottom}, слева ${left}, справа ${right} (dp)`;
  return `${sides}. Их считает Android под ваш экран – вырез, углы, жестовую полосу`;
}

/** For whoever asks why something on this screen is covered or cut off. */
function describeWindow(): string {
  // `visualViewport` is the part really seen, which can be smaller than the window when a keyboard
  // or zoom takes room.
  const { innerWidth, innerHeight, visualViewport: seen } = window;
  const bar = getComputedStyle(document.documentElement).getPropertyValue('--sys-bottom');
  const root = document.querySelector('#root');
  // Multiplying by the scale undoes pinch zoom. With a window of 800 and a seen height of 500 at
  // scale 1, 300px are covered; zoomed to 2 with a seen height of 400, the result is 0. Rounding
  // and `max` keep small differences from showing as fractions or negatives.
  const covered = seen ? Math.max(0, Math.round(innerHeight - seen.height * seen.scale)) : 0;
  return [
    `окно ${innerWidth}x${innerHeight}`,
    ...(seen ? [`видно ${Math.round(seen.width)}x${Math.round(seen.height)}`] : []),
    `клавиатура закрывает ${covered}px`,
    `снизу панель ${bar || '0px'}`,
    `отступ низа ${root ? getComputedStyle(root).paddingBottom : '0px'}`,
  ].join(', ');
}
