/*
 * Lets the user decide which notifications and sounds the app makes, how loud they are, and try
 * them out. Switches, volumes and chosen sounds live in the shared settings store; the handlers
 * patch it first and then play a sample or pass the change on to the sound module. The trial
 * button at the end works outside the component, so it reads the store directly.
 */
import {
  ensureNotifyPermission,
  showTrialNotification,
  wayToNotifications,
} from '../../alerts/notifications';
import {
  CALL_SOUNDS,
  MESSAGE_SOUNDS,
  playBootSound,
  playMessageSound,
  previewSound,
  type SoundChoice,
  setAndroidCallSound,
  setRingVolumeLive,
  stopPreview,
} from '../../alerts/sounds';
import { Button } from '../../kit/Button';
import { SettingsRow, ToggleRow, VolumeRow } from '../../kit/SettingsRow';
import { showToast } from '../../kit/toast';
import { isMobileShell } from '../../platform/detect';
import { type Settings, useSettings } from '../../platform/settings';
import './NotificationsSection.css';

export function NotificationsSection() {
  // Taken without a selector, so a change to any setting redraws the section.
  const settings = useSettings();
  const { showNotifications, soundOnMessage, soundOnStart, messageSoundId, callSoundId } = settings;

  // The wish is stored before permission is asked for, and a denial doesn't take it back: the
  // toggle stays on and a toast tells the way to the system's setting. Switching off asks nothing.
  async function changeNotifications(on: boolean) {
    settings.patch({ showNotifications: on });
    if (on && !(await ensureNotifyPermission())) showToast(await wayToNotifications());
  }

  function changeGreeting(on: boolean) {
    settings.patch({ soundOnStart: on });
    if (on) playBootSound({ force: true });
  }

  // `setRingVolumeLive` is given no value, so the patch has to come first. The caller's volume
  // skips this function and is only stored.
  function changeVolume(change: Partial<Settings>) {
    settings.patch(change);
    setRingVolumeLive();
  }

  function chooseMessageSound(id: string) {
    settings.patch({ messageSoundId: id, soundsPicked: true });
    previewSound(id, 'msg');
  }

  // The current sound's button acts as a stop: it ends the preview and leaves the settings alone.
  // Another sound is stored, previewed and handed to Android. With sound A chosen, pressing B
  // selects and plays B, and pressing B again silences it. Message sounds have no such branch, so
  // pressing the chosen one plays it again.
  function chooseCallSound(id: string) {
    if (id === callSoundId) {
      stopPreview();
      return;
    }
    settings.patch({ callSoundId: id, soundsPicked: true });
    previewSound(id, 'call');
    setAndroidCallSound(id);
  }

  return (
    <>
      <ToggleRow
        title="Показывать уведомления"
        description={
          isMobileShell()
            ? 'Локальные уведомления о новых сообщениях.'
            : 'Тосты Windows + мигание на панели. Выкл = тишина (счётчик непрочитанных остаётся).'
        }
        checked={showNotifications}
        onChange={changeNotifications}
      />
      <ToggleRow
        title="Звук при сообщении"
        description="Звук нового сообщения. Звонок слышен всегда, его громкость – «Рингтон»"
        checked={soundOnMessage}
        onChange={(on) => settings.patch({ soundOnMessage: on })}
      />
      <ToggleRow
        title="Голос на запуске"
        description="Приветствие при старте приложения. Если оболочка не даёт звук без касания – прозвучит на первом касании"
        checked={soundOnStart}
        onChange={changeGreeting}
      />

      <h3 className="settings-heading">Громкость:</h3>
      <VolumeRow
        title="Сообщения"
        description="Сигнал нового сообщения"
        value={settings.msgVolume}
        onChange={(msgVolume) => changeVolume({ msgVolume })}
        onRelease={() => previewSound(messageSoundId, 'msg')}
      />
      <VolumeRow
        title="Рингтон"
        description="Мелодия входящего звонка"
        value={settings.ringVolume}
        onChange={(ringVolume) => changeVolume({ ringVolume })}
        onRelease={() => previewSound(callSoundId, 'call')}
      />
      <VolumeRow
        title="Собеседник"
        description="Голос в аудио/видеозвонке"
        value={settings.callVolume}
        onChange={(callVolume) => settings.patch({ callVolume })}
      />

      <h3 className="settings-heading">Сообщение – космические варианты:</h3>
      <SoundChoices
        label="Сигнал сообщения"
        mark="🛰"
        sounds={MESSAGE_SOUNDS}
        chosenId={messageSoundId}
        hint="Нажми – выбрать и прослушать"
        onChoose={chooseMessageSound}
      />
      <h3 className="settings-heading">Звонок:</h3>
      <SoundChoices
        label="Мелодия звонка"
        mark="📡"
        sounds={CALL_SOUNDS}
        chosenId={callSoundId}
        hint="Нажми – выбрать и прослушать (ещё раз – стоп)"
        onChoose={chooseCallSound}
      />
      <p className="settings-note">
        OMEMO и отпечатки – в разделе <b>Шифрование</b>.
      </p>
      <SettingsRow title="Проверить" description="Тест с учётом текущих переключателей">
        <Button onClick={test}>Тест</Button>
      </SettingsRow>
      <p className="settings-note">
        Сейчас: тосты <b>{showNotifications ? 'вкл' : 'выкл'}</b>, звук{' '}
        <b>{soundOnMessage ? 'вкл' : 'выкл'}</b>
      </p>
    </>
  );
}

interface SoundChoicesProps {
  label: string;
  mark: string;
  sounds: readonly SoundChoice[];
  chosenId: string;
  hint: string;
  onChoose: (id: string) => void;
}

/**
 * Keeps no choice of its own: the pressed button is the one whose id equals `chosenId`. `onChoose`
 * is called for that button too, and the stop in `chooseCallSound` depends on it.
 */
function SoundChoices({ label, mark, sounds, chosenId, hint, onChoose }: SoundChoicesProps) {
  return (
    <fieldset className="settings-cell sound-choices" aria-label={label}>
      {sounds.map(({ id, label: name }) => (
        <button
          key={id}
          type="button"
          title={hint}
          aria-pressed={id === chosenId}
          onClick={() => onChoose(id)}
        >
          {mark} {name}
        </button>
      ))}
    </fieldset>
  );
}

/**
 * The sound starts before the permission question, so it doesn't wait for the user's answer. Both
 * the sound and the notification are tried even when their switches are off.
 */
async function test() {
  playMessageSound({ force: true });
  await ensureNotifyPermission();
  // Read after the await, so the text follows the switch as it stands once the question is
  // answered. It changes only the wording, not whether the notification is tried.
  const isOn = useSettings.getState().showNotifications;
  const isShown = await showTrialNotification(
    'Orvanta – тест',
    isOn
      ? 'Уведомления включены – так приходят новые сообщения'
      : 'Тест (принудительно). Сейчас тосты выключены – обычные сообщения не будут всплывать.',
  );
  if (!isShown) showToast(`Уведомление не показано. ${await wayToNotifications()}`);
}
