import { useEffect, useState } from 'react';
import { getBridge } from '../../bridge/bridge';
import { phonePlugin } from '../../bridge/mobile';
import type { Done, UpdateState } from '../../common/bridge';
import { Button } from '../../kit/Button';
import { SettingsRow } from '../../kit/SettingsRow';
import { buildVersion } from '../../platform/build';
import { detectPlatform } from '../../platform/detect';
import { appLog } from '../../platform/log';
import { useAppStatus } from '../../session/status/store';
import { UpdateProgress } from '../../session/status/UpdateProgress';
import { installUpdateNow } from '../../session/status/updates';
import './VersionRow.css';

/** What is installed, and the way to a newer version where this build has one. */
export function VersionRow() {
  const hasUpdater = useAppStatus((status) => status.hasUpdater);
  const [version, setVersion] = useState('-');
  useEffect(() => void describeInstalled().then(setVersion), []);
  if (hasUpdater) return <UpdateRow version={version} />;
  return <SettingsRow title="Установлено" description={version} />;
}

function UpdateRow({ version }: { version: string }) {
  const update = useAppStatus((status) => status.update);
  const [waiting, setWaiting] = useState('');
  const [refusal, setRefusal] = useState('');
  const step = nextStep(update);

  async function press() {
    setWaiting(step.waiting);
    setRefusal('');
    try {
      const answer = await step.act();
      if (answer && !answer.ok) setRefusal(answer.error);
    } catch (error) {
      appLog.warn('settings', 'the updater fails', error);
      setRefusal('Не вышло');
    } finally {
      setWaiting('');
    }
  }

  const { status, percent = 0 } = update;
  const hint = waiting || newsOf(update) || refusal;
  return (
    <SettingsRow
      title="Установлено"
      description={
        <>
          {version}
          {hint && <output className="update-hint">{hint}</output>}
          {status === 'downloading' && <UpdateProgress percent={percent} />}
          {status === 'ready' && <UpdateProgress percent={100} />}
        </>
      }
    >
      <Button
        kind={status === 'available' || status === 'ready' ? 'primary' : 'plain'}
        onClick={press}
        disabled={waiting !== '' || status === 'downloading'}
      >
        {step.label}
      </Button>
    </SettingsRow>
  );
}

/** On a phone its system knows best, and counts the builds. */
async function describeInstalled(): Promise<string> {
  try {
    const info = await phonePlugin('App')?.getInfo();
    if (info) return `${info.version} (сборка ${info.build})`;
  } catch (error) {
    appLog.warn('settings', 'the phone names no version', error);
  }
  return `${detectPlatform() === 'desktop' ? 'Windows' : 'Веб'} ${buildVersion()}`;
}

interface Step {
  label: string;
  /** Shown until the answer. */
  waiting: string;
  act: () => Promise<Done | undefined> | Promise<void> | undefined;
}

function nextStep({ status, percent = 0 }: UpdateState): Step {
  const { updateCheck, updateDownload } = getBridge();
  switch (status) {
    case 'available':
      return { label: 'Скачать', waiting: 'Качаю обновление…', act: () => updateDownload?.() };
    case 'downloading':
      return { label: `Качаю ${percent}%`, waiting: '', act: () => undefined };
    case 'ready':
      return { label: 'Установить', waiting: 'Ставлю обновление…', act: installUpdateNow };
    default:
      return { label: 'Проверить обновления', waiting: 'Проверяем…', act: () => updateCheck?.() };
  }
}

function newsOf({ status, version, message = '' }: UpdateState): string {
  switch (status) {
    case 'available':
      return `Есть версия ${version}`;
    case 'downloading':
      return 'Качаю обновление…';
    case 'ready':
      return `Версия ${version} скачана`;
    case 'none':
      return 'Установлена последняя версия';
    case 'error':
      return message;
    default:
      return '';
  }
}
