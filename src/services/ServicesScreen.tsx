import { useFetchedPart } from '../kit/fetched-part';
import { HelpPopover } from '../kit/HelpPopover';
import { isMobileShell } from '../platform/detect';
import { Icon, type IconName } from '../visuals/icons';
import { type ScreenId, serviceLead } from './registry';
import { useBindingOffered } from './relay/relay';
import './ServicesScreen.css';

const HOTKEY = /mac|iphone|ipad/i.test(navigator.platform) ? '⌘ K' : 'Ctrl K';

export interface ServiceRow {
  id: ScreenId;
  title: string;
  icon: IconName;
  lead: string;
  /** Said instead where Telegram can be bound. */
  relayLead?: string;
}

interface ServicesScreenProps {
  rows: readonly ServiceRow[];
  onOpen: (id: ScreenId) => void;
}

/** The way to everything that isn't a chat. */
export function ServicesScreen({ rows, onOpen }: ServicesScreenProps) {
  const EarnBanner = useFetchedPart(loadBanner);
  const canBind = useBindingOffered();
  const isPhone = isMobileShell();
  return (
    <section className="services">
      <header>
        <h2 tabIndex={-1} ref={(heading) => heading?.focus({ preventScroll: true })}>
          Сервисы
        </h2>
        <HelpPopover title="Что здесь">
          <p>
            Всё, кроме Паспорта и Чатов. Паспорт – планета слева внизу, Чаты –{' '}
            {isPhone ? 'справа.' : `слева вверху. С клавиатуры этот экран открывает ${HOTKEY}.`}
          </p>
        </HelpPopover>
      </header>
      <div className="services-banner">
        {EarnBanner && <EarnBanner onOpen={() => onOpen('partner')} />}
      </div>
      <ul aria-label="Все сервисы">
        {rows.map((row) => (
          <li key={row.id}>
            <button type="button" onClick={() => onOpen(row.id)}>
              <Icon name={row.icon} size={20} />
              <span>
                <b>{row.title}</b>
                <small>{serviceLead(row, canBind)}</small>
              </span>
              <Icon name="arrow-left" size={16} />
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

async function loadBanner() {
  return (await import('./partner/EarnBanner')).EarnBanner;
}
