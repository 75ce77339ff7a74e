import { HelpPopover } from '../kit/HelpPopover';
import { isMobileShell } from '../platform/detect';
import { Icon } from '../visuals/icons';
import { useFetchedPart } from './fetched-part';
import { PAGED_SERVICES } from './pages';
import { type ServiceId, serviceLead, servicesFor } from './registry';
import { useBindingOffered } from './relay/relay';
import './ServicesScreen.css';

const HOTKEY = /mac|iphone|ipad/i.test(navigator.platform) ? '⌘ K' : 'Ctrl K';

/** All services that have a page. */
export function ServicesScreen({ onOpen }: { onOpen: (id: ServiceId) => void }) {
  const EarnBanner = useFetchedPart(loadBanner);
  const canBind = useBindingOffered();
  const isPhone = isMobileShell();
  // The banner stands for the partner programme.
  const services = servicesFor(isPhone ? 'mobile' : 'desktop').filter(
    ({ id }) => id !== 'partner' && PAGED_SERVICES.includes(id),
  );
  return (
    <section className="services">
      <header>
        <h2 tabIndex={-1} ref={(heading) => heading?.focus({ preventScroll: true })}>
          Сервисы
        </h2>
        <HelpPopover title="Что здесь">
          <p>
            Всё, кроме Паспорта и Чатов. Паспорт – планета слева внизу, Чаты – справа.
            {!isPhone && ` С клавиатуры этот экран открывает ${HOTKEY}.`}
          </p>
        </HelpPopover>
      </header>
      <div className="services-banner">
        {EarnBanner && <EarnBanner onOpen={() => onOpen('partner')} />}
      </div>
      <ul aria-label="Все сервисы">
        {services.map((service) => (
          <li key={service.id}>
            <button type="button" onClick={() => onOpen(service.id)}>
              <Icon name={service.icon} size={20} />
              <span>
                <b>{service.title}</b>
                <small>{serviceLead(service, canBind)}</small>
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
