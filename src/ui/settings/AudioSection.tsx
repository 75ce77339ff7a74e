import { Button } from '../../kit/Button';
import { Choice } from '../../kit/Choice';
import { SettingsRow } from '../../kit/SettingsRow';
import { useSettings } from '../../platform/settings';
import { DeviceSelect } from './DeviceSelect';

const SUPPRESSION_CHOICES = [
  { id: 'off', name: 'Выкл.' },
  { id: 'normal', name: 'Обычное' },
] as const;

export function AudioSection() {
  const inputId = useSettings((settings) => settings.audioInputId);
  const outputId = useSettings((settings) => settings.audioOutputId);
  const suppression = useSettings((settings) => settings.noiseSuppression);
  const { patch, resetMediaToSystemDefault } = useSettings.getState();
  return (
    <>
      <SettingsRow title="Микрофон" description="Устройство записи. «По умолчанию» = выбор системы">
        <DeviceSelect
          label="Микрофон"
          kind="audioinput"
          value={inputId}
          onChange={(audioInputId) => patch({ audioInputId })}
        />
      </SettingsRow>
      <SettingsRow title="Динамики / наушники" description="Устройство воспроизведения звонков">
        <DeviceSelect
          label="Динамики / наушники"
          kind="audiooutput"
          value={outputId}
          onChange={(audioOutputId) => patch({ audioOutputId })}
        />
      </SettingsRow>
      <SettingsRow
        title="Шумоподавление"
        description="Микрофон в звонках, каютах и голосовых. «Выкл.» – для музыки, эхо гасится всё равно. В каюте – сразу, в звонке – со следующего"
      >
        <Choice
          label="Шумоподавление"
          options={SUPPRESSION_CHOICES}
          value={suppression === 'off' ? 'off' : 'normal'}
          onChange={(noiseSuppression) => patch({ noiseSuppression })}
        />
      </SettingsRow>
      <SettingsRow title="Сбросить на системные" description="Снова default">
        <Button onClick={resetMediaToSystemDefault}>Сбросить</Button>
      </SettingsRow>
    </>
  );
}
