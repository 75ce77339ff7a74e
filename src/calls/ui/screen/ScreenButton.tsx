import { useState } from 'react';
import { IconButton } from '../../../kit/IconButton';
import { showToast } from '../../../kit/toast';
import { detectPlatform } from '../../../platform/detect';
import { canCaptureScreen } from '../../../platform/services';
import { callController } from '../../controller';
import { loadDisplaySources } from './display-sources';
import { ScreenPicker } from './ScreenPicker';
import type { ScreenShareChoice } from './screen-mode';

const HEIGHTS = { '720p': 720, '1080p': 1080, source: undefined };

/** Shows the other side a screen or a window, another one, or none any more. */
export function ScreenButton({ isOn = false, disabled }: { isOn?: boolean; disabled: boolean }) {
  const [isPicking, setPicking] = useState(false);
  if (detectPlatform() === 'android' || !canCaptureScreen()) return null;
  const close = () => setPicking(false);
  return (
    <>
      <IconButton
        className={isOn ? 'call-sharing' : undefined}
        icon="screen-share"
        title={isOn ? 'Сменить экран или остановить показ' : 'Показать экран'}
        aria-pressed={isOn}
        disabled={disabled}
        onClick={() => setPicking(true)}
      />
      {isPicking && !disabled && (
        <ScreenPicker
          loadSources={loadDisplaySources}
          onStart={(choice) => {
            close();
            void startSharing(choice);
          }}
          onStop={
            isOn
              ? () => {
                  close();
                  void callController.video?.stopScreenShare();
                }
              : undefined
          }
          onClose={close}
        />
      )}
    </>
  );
}

async function startSharing({ resolution, ...choice }: ScreenShareChoice): Promise<void> {
  const { video } = callController;
  if (!video) {
    showToast('Экран можно показать, когда звонок соединится');
    return;
  }
  const isShown = await video.startScreenShare({ ...choice, height: HEIGHTS[resolution] });
  if (!isShown) showToast(screenSwitchFailText(video.isScreenOn));
}

function screenSwitchFailText(stillSharing: boolean): string {
  return stillSharing
    ? 'Экран не сменился – идёт прежний показ'
    : 'Экран не показан: доступ отклонён или окно закрыто';
}
