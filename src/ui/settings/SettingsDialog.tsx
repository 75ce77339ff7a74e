import type { ComponentType } from 'react';
import { CloseButton } from '../../kit/IconButton';
import { ModalCard } from '../../kit/ModalCard';
import { GeoSection } from '../../location/ui/GeoSection';
import { isMobileShell } from '../../platform/detect';
import { useSettings } from '../../platform/settings';
import { Icon, type IconName } from '../../visuals/icons';
import { AccountSection } from './AccountSection';
import { AdvancedSection } from './AdvancedSection';
import { AudioSection } from './AudioSection';
import { ChatsSection } from './ChatsSection';
import { EncryptionSection } from './EncryptionSection';
import { GeneralSection } from './GeneralSection';
import { LogsSection } from './LogsSection';
import { LookSection } from './LookSection';
import { NotificationsSection } from './NotificationsSection';
import { PhoneSection } from './PhoneSection';
import { VideoSection } from './VideoSection';
import './SettingsDialog.css';

interface Section {
  id: string;
  label: string;
  icon: IconName;
  Content: ComponentType;
}

const GENERAL: Section = {
  id: 'general',
  label: 'Общие',
  icon: 'settings',
  Content: GeneralSection,
};

const PHONE: Section = {
  id: 'device',
  label: 'Телефон',
  icon: 'settings',
  Content: PhoneSection,
};

const SECTIONS: readonly Section[] = [
  { id: 'look', label: 'Облик', icon: 'star', Content: LookSection },
  { id: 'chats', label: 'Чаты', icon: 'chat', Content: ChatsSection },
  { id: 'notifications', label: 'Уведомления', icon: 'mute', Content: NotificationsSection },
  { id: 'encryption', label: 'Шифрование', icon: 'lock', Content: EncryptionSection },
  { id: 'audio', label: 'Звук', icon: 'mic', Content: AudioSection },
  { id: 'video', label: 'Видео', icon: 'video', Content: VideoSection },
  { id: 'geo', label: 'Карта', icon: 'globe', Content: GeoSection },
  { id: 'advanced', label: 'Расширенные', icon: 'edit', Content: AdvancedSection },
  { id: 'account', label: 'Учётные записи', icon: 'contact', Content: AccountSection },
  { id: 'logs', label: 'Логи', icon: 'more', Content: LogsSection },
];

/** The settings' one window. Anything opens it, on any section, through the settings' store. */
export function SettingsDialog() {
  const isOpen = useSettings((settings) => settings.open);
  return isOpen && <OpenSettings />;
}

function OpenSettings() {
  const wanted = useSettings((settings) => settings.section);
  const { setOpen, setSection } = useSettings.getState();
  const first = isMobileShell() ? PHONE : GENERAL;
  const sections = [first, ...SECTIONS];
  const { id: current, label, Content } = sections.find(({ id }) => id === wanted) ?? first;
  const close = () => setOpen(false);
  return (
    <ModalCard label="Параметры" className="settings" onClose={close}>
      <nav aria-label="Разделы параметров">
        <h2>Параметры</h2>
        {sections.map(({ id, label: name, icon }) => (
          <button
            key={id}
            type="button"
            aria-current={id === current ? 'page' : undefined}
            data-first-focus={id === current || undefined}
            ref={id === current ? bringIntoView : undefined}
            onClick={() => setSection(id)}
          >
            <Icon name={icon} size={18} /> {name}
          </button>
        ))}
      </nav>
      <header>
        <h2>{label}</h2>
        <CloseButton onClick={close} />
      </header>
      <section key={current} className="settings-page" aria-label={label}>
        <Content />
      </section>
    </ModalCard>
  );
}

/** In a narrow window the sections lie in a row that is longer than the window. */
function bringIntoView(button: HTMLButtonElement | null): void {
  button?.scrollIntoView({ block: 'nearest', inline: 'center' });
}
