import { useState } from 'react';
import { Button } from '../../kit/Button';
import { SettingsRow } from '../../kit/SettingsRow';
import { StickerBotSettings } from './StickerBotSettings';
import { VersionAndDiagnostics } from './VersionAndDiagnostics';

/** What stands on a phone in place of the window's settings. */
export function PhoneSection() {
  const [sizes, setSizes] = useState(describeWindow);
  return (
    <>
      <VersionAndDiagnostics />
      <StickerBotSettings />
      <h3 className="settings-heading">Экран</h3>
      <SettingsRow title="Размеры окна" description={sizes}>
        <Button onClick={() => setSizes(describeWindow())}>Обновить</Button>
      </SettingsRow>
    </>
  );
}

function describeWindow(): string {
  const { innerWidth, innerHeight, visualViewport: seen } = window;
  const whole = `окно ${innerWidth}x${innerHeight}`;
  return seen ? `${whole}, видно ${Math.round(seen.width)}x${Math.round(seen.height)}` : whole;
}
