/*
 * Lets the user choose devices and sound options, built from two tables of preference keys. The
 * current values come from the voice preferences and the choices from the devices in the media
 * state, which are refreshed when the panel appears. Each change is sent at once as a patch, so
 * there is nothing to save at the end.
 */
import { useEffect } from 'react';
import { Select } from '../../kit/Select';
import { ToggleRow } from '../../kit/SettingsRow';
import { refreshDevices } from '../devices';
import type { RoomsVoicePrefs } from '../types';
import { updateVoiceSettings } from '../voice';
import { report } from './report';
import { useRooms, useRoomsMedia } from './use-rooms';

/**
 * Each row holds a key of the voice preferences, a kind in the device lists and a caption. The
 * const assertion keeps the keys literal, so that voice[key] and devices[kind] can be checked by
 * type.
 */
const DEVICES = [
  ['inputId', 'audioinput', 'Микрофон'],
  ['outputId', 'audiooutput', 'Динамики или наушники'],
  ['cameraId', 'videoinput', 'Камера'],
] as const;

const SWITCHES = [
  ['noiseSuppression', 'Шумоподавление'],
  ['echoCancellation', 'Эхоподавление'],
  ['autoGainControl', 'Автогромкость микрофона'],
  ['joinSounds', 'Звуки входа, выхода и рации'],
  ['duckMusic', 'Музыка тише, когда говорят'],
] as const;

export function VoiceSettingsPanel() {
  const { voice } = useRooms('voice');
  const { devices } = useRoomsMedia('devices');
  // A patch carries just the one preference that was changed.
  const change = (patch: Partial<RoomsVoicePrefs>) => void report(updateVoiceSettings(patch));
  // The void keeps the promise from being returned to React, which would take it for a cleanup
  // function.
  useEffect(() => void refreshDevices(), []);
  return (
    <div className="rooms-devices">
      {DEVICES.map(
        ([key, kind, label]) =>
          // Not every system lets the page choose where it is heard.
          (kind !== 'audiooutput' || devices[kind].length > 0) && (
            <div key={key} className="captioned">
              {label}
              <Select
                label={label}
                options={[
                  { id: '', name: 'По умолчанию' },
                  ...devices[kind].map((device) => ({ id: device.id, name: device.label })),
                ]}
                value={voice[key]}
                onChange={(id) => change({ [key]: id })}
              />
            </div>
          ),
      )}
      <div>
        {SWITCHES.map(([key, title]) => (
          <ToggleRow
            key={key}
            title={title}
            checked={voice[key]}
            onChange={(isOn) => change({ [key]: isOn })}
          />
        ))}
      </div>
      {devices.audioinput.length === 0 && (
        <p className="rooms-note">
          Названия устройств появятся после первого включения микрофона или камеры.
        </p>
      )}
    </div>
  );
}
