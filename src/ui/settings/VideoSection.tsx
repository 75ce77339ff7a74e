import { SettingsRow } from '../../kit/SettingsRow';
import { useSettings } from '../../platform/settings';
import { DeviceSelect } from './DeviceSelect';

export function VideoSection() {
  const cameraId = useSettings((settings) => settings.videoInputId);
  return (
    <SettingsRow title="Камера" description="Для видеозвонков и «Кака»">
      <DeviceSelect
        label="Камера"
        kind="videoinput"
        value={cameraId}
        onChange={(videoInputId) => useSettings.getState().patch({ videoInputId })}
      />
    </SettingsRow>
  );
}
