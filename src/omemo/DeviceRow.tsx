import { type ReactNode, useState } from 'react';
import type { BareJid } from '../common/jid';
import { Button } from '../kit/Button';
import { askFirst } from '../kit/question';
import { errorText } from '../platform/failure';
import { runSteps } from '../platform/steps';
import { Icon } from '../visuals/icons';
import type { DeviceEntry } from './device-listing';
import { useDeviceTrust } from './devices-to-check';
import { omemoPlan } from './plan';
import { cycleTrustLevel, setDeviceTrust, TRUST_UI } from './trust';
import './DeviceRow.css';

const REASONS = { new_device: ' · ждёт проверки', identity_changed: ' · ключ изменился' };

const LET_IN_AGAIN =
  'Владелец убрал это устройство из своих: возможно, его украли. Всё же допустить его к сверке?';

interface DeviceRowProps {
  owner: BareJid;
  device: DeviceEntry;
  /** More buttons. */
  children?: ReactNode;
}

/** A published device, with what the user thinks of it and may think of it instead. */
export function DeviceRow({ owner, device, children }: DeviceRowProps) {
  const { deviceId, fingerprint } = device;
  const { level, allowEncrypt, reason } = useDeviceTrust(owner, deviceId);
  const [error, setError] = useState('');
  const isAway = reason === 'sent_away';
  const next = reason === 'new_device' ? 'verified' : cycleTrustLevel(level);
  const facts = `${fingerprint ? '' : ' · неактивно'}${allowEncrypt ? '' : ' · не для отправки'}`;
  // Nobody can compare a fingerprint that isn't shown.
  const isFixed = reason === 'identity_changed' || (next === 'verified' && !fingerprint);

  async function changeTrust() {
    if (isAway && !(await askFirst(LET_IN_AGAIN, 'Допустить'))) return;
    try {
      setDeviceTrust(owner, deviceId, next);
      setError('');
      void runSteps(omemoPlan.trustChanged);
    } catch (failure) {
      setError(errorText(failure));
    }
  }

  return (
    <li
      ref={reason === 'new_device' ? bringIntoView : undefined}
      className={reason && !isAway ? 'omemo-device kept-out' : 'omemo-device'}
    >
      {fingerprint ? <Fingerprint text={fingerprint} /> : <p>Ключ недоступен</p>}
      <p className="omemo-device-facts">
        <span className={TRUST_UI[level].className}>
          <Icon name="shield" size={14} />
          {isAway ? 'Убрано владельцем' : TRUST_UI[level].label}
        </span>
        ID {deviceId}
        {facts}
        {reason && !isAway && REASONS[reason]}
      </p>
      <div className="omemo-device-actions">
        <Button
          kind={reason === 'new_device' ? 'primary' : 'plain'}
          disabled={isFixed}
          onClick={changeTrust}
        >
          {isAway ? 'Вернуть' : next === 'verified' ? 'Отпечаток совпадает' : 'Сменить'}
        </Button>
        {children}
      </div>
      {error && (
        <p className="omemo-device-error" role="alert">
          {error}
        </p>
      )}
    </li>
  );
}

/** Whoever opens a list of devices mostly comes for the one that waits. */
function bringIntoView(row: HTMLElement | null) {
  row?.scrollIntoView({ block: 'nearest' });
}

/** In lines of four groups, or two on a phone, so that two people don't lose their place. */
export function Fingerprint({ text }: { text: string }) {
  return (
    <code className="omemo-fingerprint" translate="no">
      {text.split(' ').map((group, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the groups have no other identity
        <span key={index}>{group} </span>
      ))}
    </code>
  );
}
