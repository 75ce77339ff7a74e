import { useState } from 'react';
import { Button } from '../../kit/Button';
import { ToggleRow, VolumeRow } from '../../kit/SettingsRow';
import { ASSISTANT_VOICES } from '../../platform/assistant-prefs';
import { useSettings } from '../../platform/settings';
import { changeAssistant } from './assistant-prefs';
import { speakAssistant } from './voice';

export function SoundTab() {
  const { enabled, volume, voice } = useSettings((settings) => settings.orv);
  const [hasFailed, setFailed] = useState(false);
  async function choose(id: typeof voice): Promise<void> {
    const prefs = changeAssistant({ voice: id });
    const isHeard = await speakAssistant(prefs, 'preview');
    setFailed(!isHeard && prefs.enabled && prefs.volume > 0);
  }
  return (
    <>
      <div className="assistant-rows">
        <ToggleRow
          title="Голос ОРВ"
          description={enabled ? 'Включён. Во время звонка молчит' : 'Тихий режим'}
          checked={enabled}
          onChange={(isOn) => changeAssistant({ enabled: isOn })}
        />
        <VolumeRow
          title="Громкость"
          description="Только для ОРВ"
          value={volume}
          onChange={(level) => changeAssistant({ volume: level })}
        />
      </div>
      <fieldset className="assistant-choices">
        <legend>Тембр</legend>
        {ASSISTANT_VOICES.map(({ id, name }, index) => (
          <Button key={id} aria-pressed={id === voice} onClick={() => void choose(id)}>
            {index + 1}. {name}
          </Button>
        ))}
      </fieldset>
      {hasFailed && <p role="alert">Звук не включился. Нажмите ещё раз.</p>}
    </>
  );
}
