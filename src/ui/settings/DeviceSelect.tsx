import { type SyntheticEvent, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Select } from '../../kit/Select';
import { listMediaDevices, nameMediaDevices } from '../../media/own/devices';
import { appLog } from '../../platform/log';
import './DeviceSelect.css';

const DEFAULT_ID = 'default';
/** What stands for a device whose name the system keeps to itself. */
const SHORT_ID_LENGTH = 12;
/** With these a list is opened, or turned without being opened. */
const OPENING_KEYS = /^(?:Enter| |F4|Arrow(?:Up|Down))$/;

interface DeviceSelectProps {
  label: string;
  kind: MediaDeviceKind;
  /** The chosen device's id; empty and "default" leave the choice to the system. */
  value: string;
  onChange: (id: string) => void;
}

/** Chooses a microphone, a camera or speakers among those that are there at the moment. */
export function DeviceSelect({ label, kind, value, onChange }: DeviceSelectProps) {
  const selectRef = useRef<HTMLSelectElement>(null);
  const [devices, setDevices] = useState<readonly MediaDeviceInfo[]>([]);
  /** The user has wanted to see the names, whether or not the system then gave them. */
  const wasAsked = useRef(false);
  useEffect(() => {
    let isShown = true;
    const list = () =>
      listMediaDevices().then(
        (found) => isShown && setDevices(found),
        (error) => appLog.warn('media', 'devices not listed', error),
      );
    void list();
    navigator.mediaDevices?.addEventListener('devicechange', list);
    return () => {
      isShown = false;
      navigator.mediaDevices?.removeEventListener('devicechange', list);
    };
  }, []);

  const ofKind = devices.filter((device) => device.kind === kind);
  const choices = ofKind.filter(({ deviceId }) => deviceId && deviceId !== DEFAULT_ID);
  const current = value || DEFAULT_ID;
  const isAway = current !== DEFAULT_ID && !choices.some(({ deviceId }) => deviceId === current);

  /** Names cost a look through the microphone or camera, so they wait for whoever opens the list. */
  function nameFirst(event: SyntheticEvent): void {
    if (wasAsked.current || !ofKind.some((device) => !device.label)) return;
    event.preventDefault();
    wasAsked.current = true;
    void nameMediaDevices(kind).then((named) => {
      flushSync(() => setDevices(named));
      try {
        selectRef.current?.showPicker();
      } catch {
        // The system has asked for so long that the press no longer counts. The next one will.
      }
    });
  }

  return (
    <Select
      ref={selectRef}
      className="device-select"
      label={label}
      options={[
        { id: DEFAULT_ID, name: 'По умолчанию (системное)' },
        ...(isAway ? [{ id: current, name: 'Выбранное раньше' }] : []),
        ...choices.map(({ deviceId, label: name }) => ({
          id: deviceId,
          name: name || deviceId.slice(0, SHORT_ID_LENGTH),
        })),
      ]}
      value={current}
      onMouseDown={nameFirst}
      onKeyDown={(event) => OPENING_KEYS.test(event.key) && nameFirst(event)}
      onChange={onChange}
    />
  );
}
